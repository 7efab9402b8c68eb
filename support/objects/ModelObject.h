#pragma once

#include "kr/vector.h"
#include "support/objects/Id.h"
#include "support/objects/OptionalText.h"

namespace krSupport {

// Base of objects that remember the model they came from.
class ModelObject {
 public:
  ModelObject() = default;
  ModelObject(const ModelObject&) = default;
  ModelObject& operator=(const ModelObject&) = default;

  void setModelId(const Id& id);
  const krString::IString& getModelId() const {
    return m_modelId ? *m_modelId : OptionalText::emptyText();
  }

 protected:
  virtual ~ModelObject() = default;

 private:
  const krString::IString* m_modelId = nullptr;  // one text for all objects of a model
};

// Base of objects that several models use: distinct ids in the order of adding.
class ModelObjectList {
 public:
  ModelObjectList() = default;
  ModelObjectList(const ModelObjectList&) = default;
  ModelObjectList& operator=(const ModelObjectList&) = default;

  bool addModelId(const Id& id);     // false if it is there
  bool removeModelId(const Id& id);  // false if it isn't
  bool hasModelId(const Id& id) const;
  int getModelCount() const { return m_modelIds.size(); }
  Id getModelId(int index) const;  // empty outside the list
  void removeAllModelId() { m_modelIds.clear(); }

 protected:
  virtual ~ModelObjectList() = default;

 private:
  kr::vector<Id> m_modelIds;
};

}  // namespace krSupport
