#pragma once

#include <cstddef>
#include <cstring>

// The records of the NURBS kernel, their memory, boxes and tolerances. Callers read and write the
// fields directly. Functions return 0 for success unless told otherwise; null input fails, it never
// crashes. Different objects may be used by different threads, and one object may be evaluated by
// several threads while nobody changes it.

enum : int {
  NQ_K_NONE = 0,
  NQ_K_BS = 10,
  NQ_K_CRV = 11,
  NQ_K_CRVL = 12,
  NQ_K_SRFL = 13,
  NQ_K_CPL = 14,
  NQ_K_CPLL = 15,
  NQ_K_SRF = 20,
  NQ_K_CSXH = 22,
  NQ_K_CCXH = 23,
  NQ_K_SSXH = 24,
  NQ_K_TE = 25,
  NQ_K_BND = 26,
  NQ_K_FACE = 27,
  NQ_K_SH = 28,
  NQ_K_MVLS = 30,
  NQ_K_MVLS_MOD = 31,
  NQ_K_SURFACE_HALF = 40,
  NQ_K_SPATR = 40,
  NQ_K_OSRF = 41,
  NQ_K_PSET = 42
};

// Base of every record that nq_delete, nq_copy, nq_box and so on accept.
struct nq_ob {
  int kind;
};

// Corners; with fewer than three dimensions the missing coordinates are 0.
struct nq_mmbox {
  double min[3], max[3];
};

// Curve node: a knot and, from the start of the domain on, a control point. The links end in null.
struct nq_cnd {
  nq_cnd *next, *prev;
  double* crd;  // dim coordinates, then the weight when rational; null before the domain
  double* kn;   // neighbouring nodes share this cell exactly when their knots are equal
};

// B-spline of degree m = deg with n spans and n + m control points. Control point i sits on the
// i-th node from `first` and belongs to the knots of that node and the m - 1 nodes before it.
// Rational points are stored as (x, y, z, w), not multiplied by w.
struct nq_spline : nq_ob {
  nq_spline *next, *prev;  // ring (a lone spline links to itself) or a caller's chain
  int tag;                 // free for callers
  int form;                // 0 open, 1 closed, 2 periodic, -2 not set
  int dim, deg, n;
  int rat;
  nq_cnd *first, *end;  // start and end of the domain, n nodes apart
  nq_cnd* cur;          // set by knot insertion, read by nq_bs_sp_to_Bez
  nq_mmbox bx;          // cached box
  int boxed;
  void* store;  // blocks that hold nodes, coordinates and knots
};

// Pieces in order; they as a rule follow each other in parameter.
struct nq_curve : nq_ob {
  int dim, n, form;  // n pieces; form -1: the pieces do not meet
  nq_spline *first, *cur;
  nq_mmbox bx;
  int boxed;
};

// Surface node, linked in u and in v; links are null at the rim.
struct nq_snd {
  nq_snd *nu, *pu, *nv, *pv;
  double* crd;
  double *ku, *kv;  // shared as in nq_cnd
};

// The tensor product of the layout of nq_spline.
struct nq_surface : nq_ob {
  int tag;
  int dim, degu, degv, nsu, nsv;
  int ratu, ratv;  // both set or both clear
  int formu, formv;
  int poleu, polev;  // bit 1: the edge at the minimum is a point, bit 2: at the maximum
  nq_snd *first, *end;
  nq_mmbox bx;
  int boxed;
  void* store;
};

struct nq_shell;
struct nq_face;
struct nq_boundary;

// Edge of a face.
struct nq_tedge : nq_ob {
  nq_tedge *next, *prev;
  nq_boundary* bnd;
  nq_curve* crv;  // in space; null when the twin holds it or the edge is a pole
  double tol;
  int rev;         // 1: the edge runs against crv
  int mate;        // -1 not known
  nq_curve* pcrv;  // in (u, v), along the boundary, on [a, b] of crv or on [-b, -a] when reversed
  int sing;        // 1: the edge is a point in space
  double ptol;
  nq_tedge* twin;  // the same edge in the neighbouring face, not owned
  nq_mmbox bx;
  int boxed;
};

struct nq_boundary : nq_ob {
  nq_boundary *next, *prev;
  nq_face* face;
  int hole;  // 0 outer, 1 inner
  nq_tedge* te;
  nq_mmbox bx;
  int boxed;
};

struct nq_face : nq_ob {
  nq_face *next, *prev;
  nq_shell* sh;
  nq_surface* srf;
  int rev;  // 1: the face's normal is opposite to the surface's
  int act;
  nq_boundary* bnd;
  nq_mmbox bx;
  int boxed;
};

struct nq_shell : nq_ob {
  nq_shell *next, *prev;
  nq_ob* owner;
  int type;  // 0 open, 1 closed with normals outwards, -1 inwards
  nq_face* face;
  nq_mmbox bx;
  int boxed;
};

// Lists are rings, and so are edges, boundaries, faces and hits: from the last, `next` leads back
// to the first. Lists own their members; a member's slot may be null.
struct nq_crvs {
  nq_crvs *next, *prev;
  nq_curve* crv;
};
struct nq_srfs {
  nq_srfs *next, *prev;
  nq_surface* srf;
};
struct nq_crvl : nq_ob {
  int n;
  nq_crvs* first;
};
struct nq_srfl : nq_ob {
  int n;
  nq_srfs* first;
};

// Point lists end in null at both ends. Callers may build the nodes themselves.
struct nq_cpt {
  nq_cpt *next, *prev;
  double* crd;
  double t;  // parameter, where a call wants one
};
struct nq_cpl : nq_ob {
  nq_cpt *first, *last;
  int n, dim;
};
struct nq_cpls {
  nq_cpls *next, *prev;
  nq_cpl* cpl;
};
struct nq_cpll : nq_ob {
  int n;
  nq_cpls* first;
};

// Points on a curve, freed with nq_db_bs_pt.
struct nq_bs_pt {
  nq_bs_pt *next, *prev;
  double t;
  double P[3];
};

// Hits of two curves; the header does not own the curves.
struct nq_ccx {
  nq_ccx *next, *prev;
  double t1, t2, P[3], d;
  int ok1, ok2;
};
struct nq_ccxh : nq_ob {
  nq_curve *c1, *c2;
  double eps;
  int opt, n;
  nq_ccx* first;
};

// Hits of a curve or ray and a surface; the header owns only its hits.
struct nq_csx {
  nq_csx *next, *prev;
  double t, uv[2], P[3], d;
};
struct nq_csxh : nq_ob {
  nq_ob* crv;
  nq_surface* srf;
  double eps;
  int n;
  nq_csx* first;
};

// Intersection curves of two surfaces, owned.
struct nq_ssxh : nq_ob {
  nq_ob *s1, *s2;
  double eps;
  nq_crvl* crvs;
};

// The surface base + d N, with the parameters of `base`, which it owns.
struct nq_osrf : nq_ob {
  nq_surface* base;
  double d;
  nq_mmbox bx;
  int boxed;
};

// Points for fitting: n times three coordinates in P, normals N (or null) and two parameters in uv.
struct nq_pset : nq_ob {
  int n;
  double *P, *N, *uv;
  double w[4];
};

// Memory. The host may put its own functions here before nq_init. Blocks are zeroed; freeing takes
// the address of the pointer and clears it. Running out of memory throws std::bad_alloc.
extern void* (*nq_al_mem)(size_t bytes);
extern void (*nq_dal_mem)(void* address_of_pointer, size_t bytes);
double* nq_al_dbl(int n);
void nq_dal_dbl(double** p, int n);

// Points closer than this coincide, in model units; its square.
extern double NQ_tol_dist, NQ_tol_dist2;
// Parameters closer than this are equal.
extern double NQ_tol_knot;
extern double NQ_tol_mach, NQ_tol_machsqrt;
// Guard of divisors and of the length of vectors to be made unit. Per thread, since callers change
// it for single calls.
extern constinit thread_local double NQ_tol_mach10;
// Unit directions with a larger dot product are parallel. Per thread as well.
extern constinit thread_local double NQ_tol_parall;
void NQI_getDistanceTolerance(double* tol);
void NQI_getKnotTolerance(double* tol);

void nq_init();

// The kind, 0 for null.
int nq_id_object(const void* ob);

// An empty record: numbers 0, links null, forms -2, `mate` -1. Null for an unknown kind.
nq_ob* nq_create(int kind);

namespace nqi {
void destroy(nq_ob* ob);
nq_ob* clone(const nq_ob* ob);
}  // namespace nqi

// Frees an object with all it owns and clears the pointer. An element of a ring is unlinked first;
// the owner's head link and count are the caller's.
template <class T>
void nq_delete(T** ob) {
  if (!ob || !*ob) return;
  nq_ob* gone = static_cast<nq_ob*>(*ob);
  *ob = nullptr;
  nqi::destroy(gone);
}

// Deep copy, a ring of one. Copied edges are twinned among themselves; an edge whose twin is not
// copied gets a 3-D curve of its own.
template <class T>
T* nq_copy(const T* ob) {
  return static_cast<T*>(nqi::clone(ob));
}

// The box of the control points, computed when it is not cached; null for what has none. Boxes of
// objects shared by threads must have been computed before.
nq_mmbox* nq_box(const nq_ob* ob);
int nq_box_get(const nq_ob* ob, double min[3], double max[3]);  // -1 without box
void nq_boxdel(nq_ob* ob);  // drops the cache of this object only
int nq_box_Xover(const nq_mmbox* a, const nq_mmbox* b, double tol,
                 int n);                                                // 1: grown by tol, overlap
int nq_box_pt_eps2(const nq_mmbox* box, const double* P, double eps2);  // 1: P is near enough
