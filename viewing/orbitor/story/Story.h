#pragma once

#include "viewing/orbitor/story/OwningList.h"
#include "viewing/orbitor/story/ShotSpecification.h"

namespace Orbitor {

// Shots that are played one after another. It owns those that are added; see OwningList.
class Sequence {
 public:
  void SetName(const std::u16string& name) { m_name = name; }
  const std::u16string& GetName() const { return m_name; }

  std::size_t GetShotCount() const { return m_shots.Count(); }
  bool IsEmpty() const { return m_shots.Count() == 0; }
  ShotSpecification* GetShot(std::size_t index) const { return m_shots.At(index); }
  ShotSpecification* GetFirstShot() const { return m_shots.At(0); }
  std::size_t GetIndexOfShot(const ShotSpecification* shot) const { return m_shots.IndexOf(shot); }
  bool ContainsShot(const ShotSpecification* shot) const { return m_shots.Contains(shot); }
  ShotSpecification* FindShot(const std::u16string& name) const { return m_shots.Find(name); }

  std::size_t AddShot(ShotSpecification* shot) { return InsertShot(GetShotCount(), shot); }
  std::size_t InsertShot(std::size_t index, ShotSpecification* shot) {
    return m_shots.Insert(index, shot);
  }
  ShotSpecification* RemoveShot(ShotSpecification* shot) { return m_shots.Remove(shot); }
  bool DeleteShot(ShotSpecification* shot) { return m_shots.Delete(shot); }
  void MoveShot(ShotSpecification* shot, ShotSpecification* before) { m_shots.Move(shot, before); }

 private:
  OwningList<ShotSpecification> m_shots;
  std::u16string m_name;
};

// The same for sequences.
class Story {
 public:
  void SetName(const std::u16string& name) { m_name = name; }
  const std::u16string& GetName() const { return m_name; }

  std::size_t GetSequenceCount() const { return m_sequences.Count(); }
  bool IsEmpty() const { return m_sequences.Count() == 0; }
  Sequence* GetSequence(std::size_t index) const { return m_sequences.At(index); }
  Sequence* GetFirstSequence() const { return m_sequences.At(0); }
  std::size_t GetIndexOfSequence(const Sequence* sequence) const {
    return m_sequences.IndexOf(sequence);
  }
  bool ContainsSequence(const Sequence* sequence) const { return m_sequences.Contains(sequence); }
  Sequence* FindSequence(const std::u16string& name) const { return m_sequences.Find(name); }

  std::size_t AddSequence(Sequence* sequence) {
    return InsertSequence(GetSequenceCount(), sequence);
  }
  std::size_t InsertSequence(std::size_t index, Sequence* sequence) {
    return m_sequences.Insert(index, sequence);
  }
  Sequence* RemoveSequence(Sequence* sequence) { return m_sequences.Remove(sequence); }
  bool DeleteSequence(Sequence* sequence) { return m_sequences.Delete(sequence); }
  void MoveSequence(Sequence* sequence, Sequence* before) { m_sequences.Move(sequence, before); }

 private:
  OwningList<Sequence> m_sequences;
  std::u16string m_name;
};

}  // namespace Orbitor
