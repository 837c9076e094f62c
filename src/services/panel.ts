import { readConnectionKey } from '../class/panel/connection_key';
import { panelConsoles } from '../class/panel/consoles';
import {
  addPanelGroup,
  deletePanelGroup,
  getPanelGroup,
  listPanelGroups,
  renamePanelGroup,
} from '../class/panel/groups';
import { installCommand } from '../class/panel/install_command';
import { stopWatchingLoads, watchLoads } from '../class/panel/loads';
import { cancelOpening, openPanel } from '../class/panel/open_panel';
import { exportPanels, importPanels } from '../class/panel/panel_file';
import {
  addInstalledPanel,
  addPanel,
  deletePanel,
  deletePanels,
  getPanel,
  listPanels,
  rebindPanel,
  updatePanel,
} from '../class/panel/panels';
import type { ConsoleBounds, PanelFields } from '../types/panel';
import { answer, ServiceBase } from './base';

/** The saved panel servers. */
export class Panel extends ServiceBase {
  static add(fields: PanelFields, id?: string) {
    return answer(() => addPanel(fields, id));
  }

  /** Saves a panel that has just been installed, and may not be reachable yet. */
  static addInstalled(fields: PanelFields) {
    return answer(() => addInstalledPanel(fields));
  }

  static update(id: string, fields: PanelFields) {
    return answer(() => updatePanel(id, fields));
  }

  static get(id: string) {
    return answer(() => getPanel(id));
  }

  static list(groupId?: string, page?: number, pageSize?: number, search?: string) {
    return answer(() => listPanels(groupId, page, pageSize, search));
  }

  static delete(id: string) {
    return answer(() => deletePanel(id));
  }

  static deleteAll(ids: string[]) {
    return answer(() => deletePanels(ids));
  }

  /** Gives the address in a connection key. */
  static parseSecretKey(secretKey: string) {
    return answer(() => readConnectionKey(secretKey).url);
  }

  /**
   * Asks the panel to let this machine in again. After `PANEL_CERTIFICATE_CHANGED`, only a person can say
   * that the new certificate is the panel's own.
   */
  static rebind(id: string, acceptsNewCertificate = false) {
    return answer(() => rebindPanel(id, acceptsNewCertificate));
  }

  /** Asks for a file and exports all panels, with everything that they use. */
  static exportFile(passphrase = '') {
    return answer(() => exportPanels(passphrase));
  }

  /** Asks for a file and imports its panels. */
  static importFile() {
    return answer(importPanels);
  }

  /** Opens the panel's web console in this part of the window, logged in. */
  static open(id: string, bounds?: ConsoleBounds) {
    return answer(() => openPanel(id, bounds));
  }

  /** Stops the opening of a panel that takes too long. The call of `open` then fails. */
  static cancelOpen(id: string) {
    return answer(() => cancelOpening(id));
  }

  /** Watches these panels. Their answers arrive on `panel_loads` again and again. */
  static startSyncLoads(ids: string[] = []) {
    return answer(() => watchLoads(ids));
  }

  static stopSyncLoads() {
    return answer(stopWatchingLoads);
  }

  /**
   * The line that installs the panel on a server and then ends its session. Fails if no download address is
   * set.
   */
  static installCommand() {
    return answer(installCommand);
  }
}

export class PanelGroup extends ServiceBase {
  static add(name: string, id?: string) {
    return answer(() => addPanelGroup(name, id));
  }

  static get(id: string) {
    return answer(() => getPanelGroup(id));
  }

  static list() {
    return answer(listPanelGroups);
  }

  static update(id: string, name: string) {
    return answer(() => renamePanelGroup(id, name));
  }

  /** Deletes a group together with its panels. */
  static delete(id: string) {
    return answer(() => deletePanelGroup(id));
  }
}

/** The web consoles of panels. Each is a view that lies over the page, and at most one is visible. */
export class PanelWindow extends ServiceBase {
  static show(key: string) {
    return answer(() => panelConsoles().show(key));
  }

  static hide(key: string) {
    return answer(() => panelConsoles().hide(key));
  }

  /** Moves the focus to the visible console; `show` doesn't do that. */
  static focus(key: string) {
    return answer(() => panelConsoles().focus(key));
  }

  /**
   * A picture of the console, as a data address. The console covers everything that the page draws there. To
   * show a menu or a dialog, draw this picture in its place, `hide` the console, and `show` it again
   * afterwards.
   */
  static picture(key: string) {
    return answer(() => panelConsoles().picture(key));
  }

  /**
   * Whether the console's pages hold something that would be lost if it were closed. Only the person can
   * decide about that.
   */
  static hasUnsaved(key: string) {
    return answer(() => panelConsoles().hasUnsaved(key));
  }

  static destroy(key: string) {
    return answer(() => panelConsoles().destroy(key));
  }

  static reload(key: string) {
    return answer(() => panelConsoles().reload(key, false));
  }

  static reloadIgnoreCache(key: string) {
    return answer(() => panelConsoles().reload(key, true));
  }

  /** Sets the place of all consoles, including those that are shown later. */
  static setBounds(bounds: ConsoleBounds) {
    return answer(() => panelConsoles().setBounds(bounds));
  }
}
