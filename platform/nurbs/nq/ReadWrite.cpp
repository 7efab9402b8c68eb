/*
 * Writes geometry and topology objects as text records, reads them back and compares two objects
 * within tolerances. nq_write first numbers the edges, then writes the object and its parts depth
 * first; nq_read builds them in the same order and joins twin edges by number once the whole
 * record is in. Writer and Reader must therefore agree on the words, the order of the fields and
 * the order of the edges. A reading error sets a flag that lasts for the record and gives a null
 * result. The binary functions for ints and doubles stand apart from the records.
 */
#include <bit>
#include <charconv>
#include <string>
#include <unordered_map>

#include "krNQ/Owned.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/SurfaceArrays.h"

// A record is text: words parted by single blanks, a kind word first, "end" and a line end last.
// Numbers are written so that they read back exactly, whatever the locale.

static_assert(std::endian::native == std::endian::little);

namespace {

// ---- Writing

class Writer {
 public:
  explicit Writer(FILE* file) : m_file(file) {}

  // Counts and flags go before the data they describe, because the reader has to know what
  // follows. The result is false for a kind without a case here, and nq_write then gives -1
  // without writing the end word.
  bool object(const nq_ob* ob) {
    switch (nq_id_object(ob)) {
      case NQ_K_NONE:
        word("null");
        return true;
      case NQ_K_BS:
        spline(static_cast<const nq_spline*>(ob));
        return true;
      case NQ_K_CRV: {
        auto* c = static_cast<const nq_curve*>(ob);
        word("curve");
        numbers(c->dim, c->form);
        ring(c->first);
        return true;
      }
      case NQ_K_SRF:
        surface(static_cast<const nq_surface*>(ob));
        return true;
      case NQ_K_CRVL:
        word("curves");
        // The list's members are only holders. The function passed in picks out the object to
        // write, and a null one becomes the word null.
        members(static_cast<const nq_crvl*>(ob)->first, [](auto* m) { return m->crv; });
        return true;
      case NQ_K_SRFL:
        word("surfaces");
        members(static_cast<const nq_srfl*>(ob)->first, [](auto* m) { return m->srf; });
        return true;
      case NQ_K_CPLL:
        word("lists");
        members(static_cast<const nq_cpll*>(ob)->first, [](auto* m) { return m->cpl; });
        return true;
      case NQ_K_CPL: {
        auto* list = static_cast<const nq_cpl*>(ob);
        word("points");
        numbers(list->dim, nqi::length(list->first));
        for (const nq_cpt* p : nqi::Ring(list->first)) {
          numbers(p->t);
          array(p->crd, list->dim);
        }
        return true;
      }
      case NQ_K_OSRF: {
        auto* offset = static_cast<const nq_osrf*>(ob);
        word("offset");
        numbers(offset->d);
        return object(offset->base);
      }
      case NQ_K_PSET: {
        auto* set = static_cast<const nq_pset*>(ob);
        word("set");
        // The two flags tell the reader whether normals and uv pairs follow the weights and
        // points.
        numbers(set->n, int(set->N != nullptr), int(set->uv != nullptr));
        array(set->w, 4);
        array(set->P, 3 * size_t(set->n));
        if (set->N) array(set->N, 3 * size_t(set->n));
        if (set->uv) array(set->uv, 2 * size_t(set->n));
        return true;
      }
      case NQ_K_TE:
        edge(static_cast<const nq_tedge*>(ob));
        return true;
      case NQ_K_BND: {
        auto* bnd = static_cast<const nq_boundary*>(ob);
        word("boundary");
        numbers(bnd->hole);
        ring(bnd->te);
        return true;
      }
      case NQ_K_FACE: {
        auto* face = static_cast<const nq_face*>(ob);
        word("face");
        numbers(face->rev, face->act);
        object(face->srf);
        ring(face->bnd);
        return true;
      }
      case NQ_K_SH: {
        auto* shell = static_cast<const nq_shell*>(ob);
        word("shell");
        numbers(shell->type);
        ring(shell->face);
        return true;
      }
    }
    return false;
  }

  // Edges are counted in the order in which they are written, so that twins can name each other.
  void count(const nq_ob* ob) {
    if (nq_id_object(ob) == NQ_K_TE) m_edges.emplace(ob, int(m_edges.size()));
    if (ob->kind == NQ_K_BND || ob->kind == NQ_K_FACE || ob->kind == NQ_K_SH)
      for (int i = 0; const nq_ob* part = nq_index(ob, i); ++i) count(part);
  }

  void word(const char* text) {
    std::fputs(text, m_file);
    std::fputc(' ', m_file);
  }

 private:
  template <class... T>
  void numbers(T... values) {
    (number(values), ...);
  }
  template <class T>
  void number(T value) {
    // to_chars without a precision gives the shortest text that reads back to the same double, 24
    // characters at most. One place is kept for the closing zero.
    char text[40];
    *std::to_chars(text, text + sizeof text - 1, value).ptr = 0;
    word(text);
  }
  void array(const double* values, size_t n) {
    for (size_t i = 0; i < n; ++i) number(values[i]);
  }

  template <class T>
  void ring(const T* first) {
    number(nqi::length(first));
    for (const T* x : nqi::Ring(first)) object(x);
  }
  template <class T, class F>
  void members(const T* first, F content) {
    number(nqi::length(first));
    for (const T* x : nqi::Ring(first)) object(content(x));
  }

  void spline(const nq_spline* s) {
    word("spline");
    numbers(s->tag, s->form, s->dim, s->deg, s->n, s->rat);
    if (!s->first) return;
    const nqi::SplineArrays b = nqi::loadRaw(s);
    array(b.t.data(), b.t.size());
    array(b.P.data(), b.P.size());
  }
  void surface(const nq_surface* s) {
    word("surface");
    // One flag stands for both directions, and the reader sets ratu and ratv alike from it.
    numbers(s->tag, s->dim, s->degu, s->degv, s->nsu, s->nsv, int(s->ratu || s->ratv), s->formu,
            s->formv, s->poleu, s->polev);
    if (!s->first) return;
    const nqi::SurfaceArrays b = nqi::loadRaw(s);
    for (const auto& t : b.t) array(t.data(), t.size());
    array(b.P.data(), b.P.size());
  }
  void edge(const nq_tedge* e) {
    // A twin outside the record isn't in the map, nor is a null one. Both are written as -1.
    const auto twin = m_edges.find(e->twin);
    const bool alone = twin == m_edges.end();
    word("edge");
    numbers(e->tol, e->rev, e->mate, e->sing, e->ptol, alone ? -1 : twin->second);
    // An edge may leave its curve to its twin. If that twin isn't part of the record, its curve is
    // written here, as it would be lost otherwise. If the twin is in the record, the null stays.
    object(e->crv || !alone || !e->twin ? e->crv : e->twin->crv);
    object(e->pcrv);
  }

  FILE* m_file;
  std::unordered_map<const nq_ob*, int> m_edges;
};

// ---- Reading

using krNQ::Owned;

// Memory grows only with what was read, so false counts cost nothing.
class Reader {
 public:
  explicit Reader(FILE* file) : m_file(file) {}

  nq_ob* record() {
    // Owned frees a half-built object on each failing path. Twins come last, since an edge may
    // name one that is read after it. What follows the end line stays in the file for the next
    // call.
    Owned<nq_ob> ob(object(next()));
    if (!ob || next() != "end" || m_bad || !linkTwins()) return nullptr;
    return ob.release();
  }

 private:
  // The next word with the one blank or line end behind it.
  std::string next() {
    std::string text;
    while (!m_bad) {
      const int c = std::fgetc(m_file);
      if (c == ' ' || c == '\n') break;
      text += char(c);
      m_bad = c == EOF || text.size() > 40;
    }
    return text;
  }

  template <class T>
  void number(T& value) {
    const std::string text = next();
    // The value is cleared first, so it is never left unset when the word is bad. The number has
    // to use up the whole word: 12x fails, and so does 1.5 for an int.
    value = {};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (text.empty() || error != std::errc() || end != text.data() + text.size()) m_bad = true;
  }
  template <class... T>
  bool numbers(T&... values) {
    (number(values), ...);
    return !m_bad;
  }
  bool array(std::vector<double>& values, size_t n) {
    while (values.size() < n && !m_bad) number(values.emplace_back());
    return !m_bad;
  }
  // Knots must rise, and some span must not be empty for anything to work.
  bool knots(std::vector<double>& t, int n, int deg) {
    // The counts are tested before the size is worked out, so a negative one can't turn into a
    // huge size_t. A cubic with one span has 1 + 6 - 1 = 6 knots.
    if (n < 1 || deg < 1 || deg > 1000 || !array(t, size_t(n) + 2 * deg - 1)) return false;
    for (size_t i = 0; i < t.size(); ++i)
      if (!std::isfinite(t[i]) || (i && t[i] < t[i - 1])) return false;
    return true;
  }

  // The kind is looked at before reading on, so that no input nests deeper than a shell does.
  template <class T>
  Owned<T> child(int kind) {
    const std::string word = next();
    if (word != "null" && word != wordOf(kind)) m_bad = true;
    Owned<nq_ob> ob(m_bad ? nullptr : object(word));
    // The cast holds because the word was matched with the kind above.
    return Owned<T>(m_bad ? nullptr : static_cast<T*>(ob.release()));
  }
  // These words must be the ones that Writer uses. Only kinds that occur inside other objects are
  // needed.
  static const char* wordOf(int kind) {
    switch (kind) {
      case NQ_K_BS:
        return "spline";
      case NQ_K_CRV:
        return "curve";
      case NQ_K_SRF:
        return "surface";
      case NQ_K_CPL:
        return "points";
      case NQ_K_TE:
        return "edge";
      case NQ_K_BND:
        return "boundary";
      case NQ_K_FACE:
        return "face";
    }
    return "";
  }
  template <class T, class F>
  bool ring(T*& first, int kind, F adopt) {
    int n = 0;
    number(n);
    for (int i = 0; i < n && !m_bad; ++i) {
      Owned<T> ob = child<T>(kind);
      if (!ob) return false;
      adopt(ob.get());
      nqi::append(first, ob.release());
    }
    return !m_bad;
  }
  template <class L, class T>
  nq_ob* members(int kind, int memberKind, int (*append)(L*, T*)) {
    Owned<L> list(nqi::create<L>(kind));
    int n = 0;
    number(n);
    for (int i = 0; i < n && !m_bad; ++i) {
      Owned<T> ob = child<T>(memberKind);
      // A null member is kept, since Writer writes one for a holder without content.
      if (!m_bad) append(list.get(), ob.release());
    }
    return m_bad ? nullptr : list.release();
  }

  nq_ob* object(const std::string& kind) {
    if (kind == "spline") return spline();
    if (kind == "curve") {
      Owned<nq_curve> c(nqi::create<nq_curve>(NQ_K_CRV));
      numbers(c->dim, c->form);
      if (!ring(c->first, NQ_K_BS, [&](nq_spline*) { ++c->n; })) return nullptr;
      return c.release();
    }
    if (kind == "surface") return surface();
    if (kind == "curves") return members<nq_crvl>(NQ_K_CRVL, NQ_K_CRV, nq_crvl_app_crv);
    if (kind == "surfaces") return members<nq_srfl>(NQ_K_SRFL, NQ_K_SRF, nq_srfl_app_srf);
    if (kind == "lists") return members<nq_cpll>(NQ_K_CPLL, NQ_K_CPL, appendList);
    if (kind == "points") return points();
    if (kind == "offset") {
      Owned<nq_osrf> offset(nqi::create<nq_osrf>(NQ_K_OSRF));
      number(offset->d);
      offset->base = child<nq_surface>(NQ_K_SRF).release();
      return m_bad ? nullptr : offset.release();
    }
    if (kind == "set") return pointSet();
    if (kind == "edge") return edge();
    if (kind == "boundary") {
      Owned<nq_boundary> bnd(nqi::create<nq_boundary>(NQ_K_BND));
      number(bnd->hole);
      // The edges get the address of a boundary that is still owned here. release() gives up the
      // ownership but leaves the address as it is, so the back pointers hold.
      if (!ring(bnd->te, NQ_K_TE, [&](nq_tedge* e) { e->bnd = bnd.get(); })) return nullptr;
      return single(bnd.release());
    }
    if (kind == "face") {
      Owned<nq_face> face(nqi::create<nq_face>(NQ_K_FACE));
      numbers(face->rev, face->act);
      face->srf = child<nq_surface>(NQ_K_SRF).release();
      if (!ring(face->bnd, NQ_K_BND, [&](nq_boundary* b) { b->face = face.get(); })) return nullptr;
      return single(face.release());
    }
    if (kind == "shell") {
      Owned<nq_shell> shell(nqi::create<nq_shell>(NQ_K_SH));
      number(shell->type);
      if (!ring(shell->face, NQ_K_FACE, [&](nq_face* f) { f->sh = shell.get(); })) return nullptr;
      return single(shell.release());
    }
    // The word null gives the same result as a failure but leaves m_bad alone. That is how child()
    // lets an edge have no curve.
    if (kind != "null") m_bad = true;
    return nullptr;
  }

  template <class T>
  T* single(T* ob) {
    nqi::link<T>(ob, nullptr, nullptr);
    return ob;
  }

  nq_ob* spline() {
    nqi::SplineArrays b;
    int tag, rat;
    if (!numbers(tag, b.form, b.dim, b.deg, b.n, rat) || b.dim < 1 || rat < 0 || rat > 1 ||
        !knots(b.t, b.n, b.deg))
      return nullptr;
    // Points of a rational spline carry their weight as one more coordinate. With dim 2 and rat 1,
    // three numbers are read for each point and make() sees dimension 3; afterwards dim goes back
    // to 2 and rat is set.
    b.dim += rat;
    if (!array(b.P, size_t(b.points()) * b.dim)) return nullptr;
    nq_spline* s = nqi::make(b);
    s->tag = tag;
    s->dim -= rat;
    s->rat = rat;
    return s;
  }

  nq_ob* surface() {
    nqi::SurfaceArrays b;
    int tag, rat, poleu, polev;
    if (!numbers(tag, b.dim, b.deg[0], b.deg[1], b.n[0], b.n[1], rat, b.form[0], b.form[1], poleu,
                 polev) ||
        b.dim < 1 || rat < 0 || rat > 1 || !knots(b.t[0], b.n[0], b.deg[0]) ||
        !knots(b.t[1], b.n[1], b.deg[1]))
      return nullptr;
    b.dim += rat;
    // The cast comes first so that the whole product is worked out in size_t, not in int.
    if (!array(b.P, size_t(b.points(0)) * b.points(1) * b.dim)) return nullptr;
    nq_surface* s = nqi::make(b);
    s->tag = tag;
    s->dim -= rat;
    s->ratu = s->ratv = rat;
    s->poleu = poleu, s->polev = polev;
    return s;
  }

  nq_ob* points() {
    int dim, n;
    if (!numbers(dim, n) || dim < 1) return nullptr;
    Owned<nq_cpl> list(nq_bld_cpl(nullptr, nullptr, 0, dim));
    for (int i = 0; i < n; ++i) {
      double t;
      std::vector<double> P;
      number(t);
      // This is false after a bad t as well, so a false count ends the loop at the first word that
      // can't be read.
      if (!array(P, dim)) return nullptr;
      nq_cpl_app_pt(list.get(), P.data());
      // The append call takes only coordinates, so the parameter is set afterwards on the point
      // just added.
      list->last->t = t;
    }
    return list.release();
  }
  static int appendList(nq_cpll* lists, nq_cpl* list) {
    auto* member = nqi::allocate<nq_cpls>();
    member->cpl = list;
    nqi::append(lists->first, member);
    // The 0 is there to fit the signature that members() expects of its append functions.
    return ++lists->n, 0;
  }

  nq_ob* pointSet() {
    int n, hasN, hasUV;
    std::vector<double> w, P, N, uv;
    // The arrays come in Writer's order, and n is known to be positive before any size is made
    // from it.
    if (!numbers(n, hasN, hasUV) || n < 1 || !array(w, 4) || !array(P, 3 * size_t(n)) ||
        (hasN && !array(N, 3 * size_t(n))) || (hasUV && !array(uv, 2 * size_t(n))))
      return nullptr;
    return nq_bld_pnt_set(n, P.data(), hasN ? N.data() : nullptr, hasUV ? uv.data() : nullptr, w[0],
                          w[1], w[2], w[3]);
  }

  nq_ob* edge() {
    Owned<nq_tedge> e(nqi::create<nq_tedge>(NQ_K_TE));
    int twin;
    numbers(e->tol, e->rev, e->mate, e->sing, e->ptol, twin);
    e->crv = child<nq_curve>(NQ_K_CRV).release();
    e->pcrv = child<nq_curve>(NQ_K_CRV).release();
    if (m_bad) return nullptr;
    // An edge's place in m_edges is its number. It agrees with Writer::count because edges are
    // read in the order in which they were written and the curves read before this line hold no
    // edges.
    m_edges.push_back({e.get(), twin});
    return single(e.release());
  }
  bool linkTwins() {
    const int n = int(m_edges.size());
    for (int i = 0; i < n; ++i) {
      const int twin = m_edges[i].twin;
      if (twin == -1) continue;
      // Twins must name each other: if edge 0 names 3, edge 3 must name 0. An edge can't be its
      // own twin, and of the negative numbers only -1 is allowed.
      if (twin < 0 || twin >= n || twin == i || m_edges[twin].twin != i) return false;
    }
    // Pointers are set only after all numbers have passed, so a rejected record has no links in
    // it.
    for (auto& [edge, twin] : m_edges)
      if (twin >= 0) edge->twin = m_edges[twin].edge;
    return true;
  }

  struct Edge {
    nq_tedge* edge;
    int twin;
  };
  FILE* m_file;
  bool m_bad = false;
  std::vector<Edge> m_edges;
};

}  // namespace

int nq_write(const nq_ob* ob, FILE* file) {
  if (!ob || !file) return -1;
  Writer writer(file);
  writer.count(ob);
  if (!writer.object(ob)) return -1;
  std::fputs("end\n", file);
  // The stream's error mark stays set, so one look at the end covers all the writes before it.
  return std::ferror(file) ? -1 : 0;
}

nq_ob* nq_read(FILE* file) { return file ? Reader(file).record() : nullptr; }

// The four functions below move values as they lie in memory and return how many were moved. A
// count of zero or less gives 0, as a negative one would become a huge size_t.
int nq_fwrite_ints(const int* values, int n, FILE* file) {
  return n > 0 ? int(std::fwrite(values, sizeof(int), n, file)) : 0;
}
int nq_fwrite_doubles(const double* values, int n, FILE* file) {
  return n > 0 ? int(std::fwrite(values, sizeof(double), n, file)) : 0;
}
int nq_fread_ints(int* values, int n, FILE* file) {
  return n > 0 ? int(std::fread(values, sizeof(int), n, file)) : 0;
}
int nq_fread_doubles(double* values, int n, FILE* file) {
  return n > 0 ? int(std::fread(values, sizeof(double), n, file)) : 0;
}

// ---- Comparing

namespace {

// Both vectors must have equal lengths, which equal() makes sure of by comparing degrees and span
// counts first. The negated test makes a NaN count as a difference.
bool near(const std::vector<double>& a, const std::vector<double>& b) {
  for (size_t i = 0; i < a.size(); ++i)
    if (!(std::abs(a[i] - b[i]) <= NQ_tol_knot)) return false;
  return true;
}
bool nearPoints(const std::vector<double>& a, const std::vector<double>& b, int width) {
  for (size_t i = 0; i + width <= a.size(); i += width)
    if (!(nq_v_dist2(&a[i], &b[i], width) <= NQ_tol_dist2)) return false;
  return true;
}

// The tag and the form are left out of the comparison. If either has no knots, the two are equal
// only when both have none.
bool equal(const nq_spline* a, const nq_spline* b) {
  if (a->dim != b->dim || a->deg != b->deg || a->n != b->n || a->rat != b->rat) return false;
  if (!a->first || !b->first) return a->first == b->first;
  const nqi::SplineArrays x = nqi::loadRaw(a), y = nqi::loadRaw(b);
  return near(x.t, y.t) && nearPoints(x.P, y.P, x.dim);
}
bool equal(const nq_surface* a, const nq_surface* b) {
  if (a->dim != b->dim || a->degu != b->degu || a->degv != b->degv || a->nsu != b->nsu ||
      a->nsv != b->nsv || a->ratu != b->ratu || a->ratv != b->ratv)
    return false;
  if (!a->first || !b->first) return a->first == b->first;
  const nqi::SurfaceArrays x = nqi::loadRaw(a), y = nqi::loadRaw(b);
  return near(x.t[0], y.t[0]) && near(x.t[1], y.t[1]) && nearPoints(x.P, y.P, x.dim);
}
bool equal(const nq_cpl* a, const nq_cpl* b) {
  // With equal counts the second ring can be walked beside the first without a test of its own.
  // The points' parameters are not compared.
  if (a->dim != b->dim || nq_count(a) != nq_count(b)) return false;
  const nq_cpt* other = b->first;
  for (const nq_cpt* p : nqi::Ring(a->first)) {
    if (!(nq_v_dist2(p->crd, other->crd, a->dim) <= NQ_tol_dist2)) return false;
    other = other->next;
  }
  return true;
}

}  // namespace

// Gives 0 for equal and 1 for different. Two nulls are equal by the first test, and a null beside
// an object is different.
int nq_compare(const nq_ob* a, const nq_ob* b) {
  if (a == b) return 0;
  if (nq_id_object(a) != nq_id_object(b) || !a) return 1;
  switch (a->kind) {
    case NQ_K_BS:
      return !equal(static_cast<const nq_spline*>(a), static_cast<const nq_spline*>(b));
    case NQ_K_SRF:
      return !equal(static_cast<const nq_surface*>(a), static_cast<const nq_surface*>(b));
    case NQ_K_TE: {
      auto *x = static_cast<const nq_tedge*>(a), *y = static_cast<const nq_tedge*>(b);
      // Only the curves decide; tolerances, flags and twins are ignored.
      return nq_compare(x->crv, y->crv) || nq_compare(x->pcrv, y->pcrv);
    }
    case NQ_K_CPL:
      return !equal(static_cast<const nq_cpl*>(a), static_cast<const nq_cpl*>(b));
    case NQ_K_OSRF: {
      auto *x = static_cast<const nq_osrf*>(a), *y = static_cast<const nq_osrf*>(b);
      return !(std::abs(x->d - y->d) <= NQ_tol_dist) || nq_compare(x->base, y->base);
    }
    case NQ_K_FACE:
      if (nq_compare(static_cast<const nq_face*>(a)->srf, static_cast<const nq_face*>(b)->srf))
        return 1;
      // Equal surfaces are not enough, so the face goes on to the comparison of its parts below.
      break;
  }
  // The remaining kinds are compared part by part in order, so the same parts starting at another
  // place of the ring count as different.
  const int n = nq_count(a);
  if (n != nq_count(b)) return 1;
  for (int i = 0; i < n; ++i)
    if (nq_compare(nq_index(a, i), nq_index(b, i))) return 1;
  return 0;
}
