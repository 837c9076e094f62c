/*
 * Joins the text groups into the zh-CN catalogue and adds the matching texts of Element Plus and
 * date names of dayjs. `setLocale` takes all three exports, `default`, `kit` and `dates`, from the
 * same module, so each language's index must offer them under these names. This catalogue is also
 * the source of the path types: a group's key here is the first part of its paths, as in
 * `trust.unknown.title`. It is imported statically as the default language, so what is added here
 * becomes part of the page's first load.
 */
import agentParameters from './agentParameters';
import agentTools from './agentTools';
import aiAgentPanel from './aiAgentPanel';
import closeSoft from './closeSoft';
import coverModel from './coverModel';
import delModel from './delModel';
import dialog from './dialog';
import downloadUpload from './downloadUpload';
import editor from './editor';
import errors from './errors';
import exitTips from './exitTips';
import exporting from './exporting';
import extra from './extra';
import fileToolbar from './fileToolbar';
import ftp from './ftp';
import global from './global';
import header from './header';
import keptFiles from './keptFiles';
import layout from './layout';
import localWorkspace from './localWorkspace';
import moveFile from './moveFile';
import panel from './panel';
import privateKey from './privateKey';
import proxy from './proxy';
import resultModel from './resultModel';
import rightClick from './rightClick';
import setting from './setting';
import sftp from './sftp';
import sftpFileSelector from './sftpFileSelector';
import sftpFiles from './sftpFiles';
import sftpTransfer from './sftpTransfer';
import state from './state';
import terminal from './terminal';
import terminalTheme from './terminalTheme';
import toolbox from './toolbox';
import transferTaskPanel from './transferTaskPanel';
import trust from './trust';
import updateModel from './updateModel';
import word from './word';

export { default as dates } from 'dayjs/locale/zh-cn';
export { default as kit } from 'element-plus/es/locale/lang/zh-cn';

/**
 * A new group needs an import and an entry here before `t` accepts its paths, and the same entry
 * in the other languages, in the same order, or the locale test fails. `as const` keeps each text
 * as a literal type; with plain `string`, the `{name}` values that a text needs could not be read
 * from its type.
 */
export default {
  word,
  errors,
  state,
  agentParameters,
  agentTools,
  terminalTheme,
  sftpFiles,
  transferTaskPanel,
  sftpTransfer,
  editor,
  dialog,
  exitTips,
  exporting,
  global,
  header,
  toolbox,
  terminal,
  fileToolbar,
  sftp,
  rightClick,
  closeSoft,
  resultModel,
  privateKey,
  ftp,
  proxy,
  delModel,
  moveFile,
  coverModel,
  downloadUpload,
  updateModel,
  sftpFileSelector,
  panel,
  extra,
  localWorkspace,
  keptFiles,
  layout,
  setting,
  aiAgentPanel,
  trust,
} as const;
