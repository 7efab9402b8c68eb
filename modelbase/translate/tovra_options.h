#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krOS/AppOutput.h"
#include "krOS/GetOpt.h"
#include "krPlugin/Plugin.h"
#include "krRTB/Signal.h"

// Command-line options of translators, and the commands that they select. For one thread.
namespace krModelDefn {

class tovra_command : public kr::ReferenceCount {
 public:
  virtual bool valid() { return true; }
  virtual bool execute() = 0;

  void setName(const char* name) { m_name = name; }  // borrowed
  const char* getName() const { return m_name; }
  void setOptionIndex(int index) { m_optionIndex = index; }
  int getOptionIndex() const { return m_optionIndex; }
  void setOptions(const krOS::GetOpt* options) { m_options = options; }  // borrowed
  const krOS::GetOpt* getOptions() const { return m_options; }

  const char* getJournalCommand();  // the text that repeats it, made when first asked for

 protected:
  virtual void createJournalCommand() = 0;  // fills m_journalCommand

  krOS::AppOutput* m_output = &krOS::AppOutput::getInstance();
  krString::CString m_journalCommand;

 private:
  const char* m_name = nullptr;
  int m_optionIndex = -1;
  const krOS::GetOpt* m_options = nullptr;
};

// A named set of options.
class tovra_options : public kr::ReferenceCount {
 public:
  explicit tovra_options(const char* name) : m_name(name) {}

  // For the host to call: the first adds the set's options to the parser, the second makes the
  // command for the parser's current result, or none.
  virtual void declareOptions() = 0;
  virtual kr::Reference<tovra_command> createCommand() = 0;

  const krString::CString& getOptionsName() const { return m_name; }
  krOS::GetOpt& getOptions() { return m_options; }
  const krString::IString& getOptionArg(int i) const;  // of the parser's current result

  void setMasterIndex(int index) { m_masterIndex = index; }
  int getMasterIndex() const { return m_masterIndex; }

 protected:
  void usage() const;  // lists the options on output channel 0

  krOS::AppOutput* m_output = &krOS::AppOutput::getInstance();

 private:
  krOS::GetOpt m_options;
  krString::CString m_name;
  int m_masterIndex = -1;
};

// The process's sets of options. Lookups give the first that fits, or null.
class tovra_option_manager {
 public:
  static tovra_option_manager& getInstance();

  void addOptions(tovra_options* set) { addOptions(nullptr, set); }
  void addOptions(krPlugin::Plugin* plugin, tovra_options* set);  // until the plug-in goes

  int numOptions() const { return m_entries.size(); }
  tovra_options* getOptions(int i) const { return m_entries[i].set.get(); }
  tovra_options* getOptions(const char* name) const;
  tovra_options* getOptionsMasterIndex(int index) const;

  bool areOptionsPresent(const char* name) const { return getOptions(name); }
  bool areOptionsPresent(const tovra_options* set) const {  // by its name
    return areOptionsPresent(set->getOptionsName().asChar());
  }
  bool isOptionIndexPresent(int index) const { return getOptionsMasterIndex(index); }

 private:
  struct Entry {
    kr::Reference<tovra_options> set;
    krPlugin::Plugin* plugin;
  };

  tovra_option_manager() = default;
  void pluginUnloaded(krPlugin::Plugin* plugin);

  kr::vector<Entry> m_entries;
  krRTB::SignalClient m_client;
};

}  // namespace krModelDefn
