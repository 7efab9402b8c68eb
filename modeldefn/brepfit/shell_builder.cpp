// The kernel's shell: for each face one piece, or several where the seam of its patch cuts it.
#include "krNQ/shells.h"
#include "modeldefn/brepfit/face_piece.h"
#include "modeldefn/brepfit/side_chains.h"
#include "modeldefn/brepfit/stages.h"
#include "nq/nq_topo.h"

namespace krModelDefn::impl {
namespace {

constexpr char kFaceId[] = "    Face ID #%d\n";

bool passesInAnyOrientation(const nq_face* built) {
  const int before = std::exchange(nq_o_check_allow_bad_boundary_orientation, 1);
  const bool passes = krNQ::nq_check(built, nullptr) == 0;
  nq_o_check_allow_bad_boundary_orientation = before;
  return passes;
}

class face_builder {
 public:
  face_builder(brep_fitter_impl& fitter, face_info& info)
      : m_fitter(fitter),
        m_info(info),
        m_kernelSurface(std::exchange(info.projector, nullptr)->releaseKernelSurface()),
        m_ground{info, m_kernelSurface, fitter.getFitTolerance()} {}

  void buildFace() {
    const int badBefore = m_fitter.badFaces;
    if (m_info.projectionFailed) {
      complain(
          "Error: there was a bad projection of an edge to the surface.  Using the\n"
          "    entire surface domain.\n");
      ++m_fitter.badFaces;
      m_pieces.emplace_back(m_fitter, m_ground);
    } else {
      createPieces();
      addInnerBoundaries();
    }
    for (face_piece& piece : m_pieces) {
      nq_face* built = piece.finishFace(m_fitter.shell.get(), &piece == &m_pieces.back()
                                                                  ? m_kernelSurface.release()
                                                                  : nq_copy(m_kernelSurface.get()));
      m_fitter.faceOfNQFace.append(m_info.faceIndex);
      shrinkAndMeasure(built);
      m_fitter.orientationProblemFaces += m_info.orientationProblem;
      check(built);
    }
    if ((m_info.endless || m_info.strayed) && m_fitter.badFaces == badBefore) {
      ++m_fitter.badFaces;
      complain("Error: A face in a shell has a bad fit.\n");
    }
    m_fitter.unpairedEdges += m_info.unpairedEdges;
    if (m_hasComplained) reportId(1, kFaceId, m_info.face);
  }

 private:
  template <class... Arguments>
  void complain(const Arguments&... arguments) {
    report(1, arguments...);
    m_hasComplained = true;
  }

  owned_boundary buildBoundary(face_bound_info& bound) const {
    owned_boundary boundary(nq_bld_bnd(nullptr, nullptr, nullptr, 0, nullptr));
    addBoundTEdges(m_ground, bound, boundary);
    bound.consumed = true;
    return boundary;
  }

  // The declared one, if it closes and no open bound asks for the sides of the domain.
  face_bound_info* usableOuterBound() const {
    const auto declared =
        std::ranges::find(m_info.bounds, m_info.outerBound, &face_bound_info::bound);
    if (declared == m_info.bounds.end() || !declared->uvClosed) return nullptr;
    const auto open = std::ranges::count_if(m_info.bounds, &face_bound_info::isOpen);
    if (open == 0) return &*declared;
    report(1,
           open > 1
               ? "Warning: There is more than one open boundary in the face, and one of the\n"
                 "    other (closed) boundaries is identified as being an outer boundary.  This\n"
                 "    is invalid. Ignoring the identification of one of them being outer.\n"
               : "Warning: There is a single open boundary on a face, and another (closed)\n"
                 "    boundary is marked as outer.  This is invalid.  Ignoring the\n"
                 "    identification of one of them being outer.\n");
    reportId(1, kFaceId, m_info.face);
    return nullptr;
  }

  void createPieces() {
    std::vector<owned_boundary> outers;
    if (face_bound_info* declared = usableOuterBound())
      outers.push_back(buildBoundary(*declared));
    else if (std::ranges::any_of(m_info.bounds, &face_bound_info::isOpen))
      outers = orientOuterBoundaries(m_fitter, m_ground);
    if (outers.size() > 1)
      complain(
          "Warning: a face crosses the seam of a surface and will be output\n    in %d pieces.\n",
          int(outers.size()));
    for (owned_boundary& outer : outers)
      m_pieces.emplace_back(m_fitter, m_ground).setOuterBoundary(std::move(outer));
    if (m_pieces.empty()) m_pieces.emplace_back(m_fitter, m_ground);
  }

  bool assignToPiece(face_bound_info& bound) {
    if (!bound.uvClosed) return false;
    std::vector<owned_boundary> hole;
    hole.push_back(buildBoundary(bound));
    for (face_piece& piece : m_pieces)
      if (m_pieces.size() == 1 || piece.contains(hole[0]))
        return piece.addInnerBoundary(std::move(hole[0])), true;
    releaseBoundTwins(m_info, hole);
    return false;
  }

  void addInnerBoundaries() {
    int unassigned = 0;
    for (face_bound_info& bound : m_info.bounds)
      unassigned += !bound.vertexLoop && !bound.consumed && !assignToPiece(bound);
    if (unassigned == 0) return;
    complain(
        "Error: The face has confused inner/outer boundaries.  A closed boundary\n"
        "    could not be assigned to a face.\n");
    m_fitter.unassignedBoundaries += unassigned;
    ++m_fitter.badFaces;
  }

  void shrinkAndMeasure(nq_face* built) const {
    const surface& geometry = *m_info.face->getFaceGeometry();
    const bool uFree = geometry.uDomain().isUnbounded(), vFree = geometry.vDomain().isUnbounded();
    if (uFree || vFree || m_fitter.surfaceFitter.getToleranceTable()->getShrinkTrimSurfaces())
      nq_face_sub_trim_natural(built, uFree, vFree);
    const double tolerance =
        nq_face_calc_tolerance(built, 2 * m_fitter.faceTolerance(m_info, 1e-6));
    nq_set_face_tol(built, tolerance, tolerance);
  }

  // The check is costly, and made only in a shell that has given cause for it.
  void check(const nq_face* built) {
    if (!m_fitter.openFaceBoundaries && !m_fitter.orientationProblemFaces && !m_fitter.badFaces)
      return;
    if (krNQ::nq_check(built, nullptr) == 0) return;
    if (passesInAnyOrientation(built))
      return complain(
          "Warning: A face in a shell has a boundary with either improper orientation, or\n"
          "    is so small that it can't be properly classified.\n");
    ++m_fitter.badFaces;
    if (m_info.openLoop)
      complain("Error: A face with an open boundary has resulted in a bad fit.\n");
    else if (m_fitter.openFaceBoundaries)
      complain("Error: A face in a shell with an open boundary has a bad fit.\n");
    else
      complain("Error: A face in a shell has a bad fit.\n");
  }

  brep_fitter_impl& m_fitter;
  face_info& m_info;
  krNQ::OwnedSurface m_kernelSurface;  // goes to the last piece
  const face_ground m_ground;
  std::vector<face_piece> m_pieces;
  bool m_hasComplained = false;  // then the face is named at the end
};

bool cameOutClosed(const brep_fitter_impl& fitter) {
  return fitter.isShellMeantClosed() && !fitter.closedShellMarkedOpen && !fitter.badSurfaces &&
         !fitter.badOuterBoundaryFaces && !fitter.projectionFailedFaces &&
         !fitter.unassignedBoundaries && !fitter.poleEdges &&
         nq_n_sh_null_twin(fitter.shell.get(), 0) == 0;
}

}  // namespace

void buildShell(brep_fitter_impl& fitter) {
  fitter.shell = nq_bld_sh(nullptr, nullptr, nullptr, 0, nullptr);
  for (face_info& info : fitter.faceInfos)
    if (info.isUsable())
      face_builder(fitter, info).buildFace();
    else
      ++fitter.badFaces;
  if (cameOutClosed(fitter)) fitter.shell->type = fitter.closedShellOuter ? 1 : -1;
}

}  // namespace krModelDefn::impl
