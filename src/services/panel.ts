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

  /** For a panel that has just been installed, and may not be reached yet. */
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

  /** The address that a connection key leads to. */
  static parseSecretKey(secretKey: string) {
    return answer(() => readConnectionKey(secretKey).url);
  }

  /**
   * Has the panel let this machine in again. After `PANEL_CERTIFICATE_CHANGED` it takes a person to say that the
   * new certificate is the panel's own.
   */
  static rebind(id: string, acceptsNewCertificate = false) {
    return answer(() => rebindPanel(id, acceptsNewCertificate));
  }

  /** Asks for a file and writes all panels into it, with all that they use. */
  static exportFile(passphrase = '') {
    return answer(() => exportPanels(passphrase));
  }

  /** Asks for a file and adds its panels. */
  static importFile() {
    return answer(importPanels);
  }

  /** Shows the panel's web console over this part of the window, logged in. */
  static open(id: string, bounds?: ConsoleBounds) {
    return answer(() => openPanel(id, bounds));
  }

  /** For a panel that takes too long; `open` then fails. */
  static cancelOpen(id: string) {
    return answer(() => cancelOpening(id));
  }

  /** What these panels answer then comes on `panel_loads`, again and again. */
  static startSyncLoads(ids: string[] = []) {
    return answer(() => watchLoads(ids));
  }

  static stopSyncLoads() {
    return answer(stopWatchingLoads);
  }

  /** The line that installs the panel on a server and ends its session; fails while no download address is set. */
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

  /** Takes the group's panels with it. */
  static delete(id: string) {
    return answer(() => deletePanelGroup(id));
  }
}

/** The web consoles of panels. Each is a view of its own that lies over the page, at most one at a time. */
export class PanelWindow extends ServiceBase {
  static show(key: string) {
    return answer(() => panelConsoles().show(key));
  }

  static hide(key: string) {
    return answer(() => panelConsoles().hide(key));
  }

  /** Gives the keys to the console on screen, which `show` leaves where they are. */
  static focus(key: string) {
    return answer(() => panelConsoles().focus(key));
  }

  /**
   * What the console shows now, as an address. The console lies over whatever the page draws: to show a menu or a
   * dialog there, draw this picture in its place, `hide` the console, and `show` it again afterwards.
   */
  static picture(key: string) {
    return answer(() => panelConsoles().picture(key));
  }

  /** Whether its pages hold something that would be lost when it is closed, which only the person can decide. */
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

  /** Also holds for the console that is shown next. */
  static setBounds(bounds: ConsoleBounds) {
    return answer(() => panelConsoles().setBounds(bounds));
  }
}
