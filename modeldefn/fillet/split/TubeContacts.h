#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Records.h"

struct nq_spa_tr;

namespace msf {

// Where a tube that cuts its surfaces does so. While this lives, the header's sections have those
// crossings as their contacts: side 0 towards the rail's normal x tangent, side 1 opposite, with
// their parameters on the profile in `centre`. Afterwards they are as before.
class TubeContacts {
 public:
  // The contacts of a header with sections. `selector` names the sides that are wanted: 1 side 1,
  // else both.
  TubeContacts(zs_msf_header* header, int selector);
  TubeContacts(const TubeContacts&) = delete;
  TubeContacts& operator=(const TubeContacts&) = delete;
  ~TubeContacts();

  // The sides that have contacts: 0, 1, 2 for both, or -1 for none of those wanted.
  int selector() const { return m_selector; }

  // Gives any section of the tube its contacts, from those of a reference nearby if there is one.
  void zs_msf_tube_xse_contacts(zs_msf_xsection* x, const zs_msf_xsection* reference);

 private:
  int zs_msf_tube_find_contact_sides();
  bool wants(int side) const { return m_selector == side || m_selector == 2; }
  bool follow(zs_msf_xsection* x, const zs_msf_xsection* reference, int side) const;
  void search(zs_msf_xsection* x);

  zs_msf_header* m_header;
  int m_selector;
  krNQ::OwnedSpline m_profile;      // with the points of the section at hand
  std::vector<nq_spa_tr*> m_trees;  // one for each surface
};

}  // namespace msf
