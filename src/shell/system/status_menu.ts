/*
 * Serves a flat menu over the bus. The panel asks for the layout and the labels by id, draws the
 * menu itself, and sends an event with the id of what was clicked. An id is the item's index plus
 * one, so every lookup subtracts one.
 */
import * as dbus from '@jellybrick/dbus-next';
import type { MenuItem } from '../types';
import { BusObject } from './session_bus';

/** The id of the menu itself. Its items have ids from 1. */
const ROOT = 0;

type Properties = Record<string, dbus.Variant>;
type Layout = [id: number, properties: Properties, children: dbus.Variant[]];

/** The menu of the tray icon. The panel draws it and reports clicks. */
export class StatusMenu extends BusObject {
  readonly Version = 3;
  readonly Status = 'normal';

  constructor(private readonly items: MenuItem[]) {
    super('com.canonical.dbusmenu');
  }

  GetLayout(parent: number): [revision: number, layout: Layout] {
    // Only the root has children. For two items, they get the ids 1 and 2.
    const children =
      parent === ROOT ? this.items.map((_, at) => new dbus.Variant('(ia{sv}av)', this.layout(at + 1))) : [];
    return [1, [parent, this.properties(parent), children]];
  }

  GetGroupProperties(ids: number[]): [id: number, properties: Properties][] {
    // An empty list asks for everything: with two items, the ids 0, 1 and 2.
    const wanted = ids.length > 0 ? ids : [ROOT, ...this.items.map((_, at) => at + 1)];
    return wanted.map((id) => [id, this.properties(id)]);
  }

  Event(id: number, event: string): void {
    // Other events are ignored, as are ids without an item: the root's 0 looks up index -1 and
    // finds nothing.
    if (event === 'clicked') this.items[id - 1]?.click?.();
  }

  AboutToShow(): boolean {
    // Says that the panel needn't fetch the layout again before it opens the menu.
    return false;
  }

  private layout(id: number): Layout {
    return [id, this.properties(id), []];
  }

  private properties(id: number): Properties {
    const item = this.items[id - 1];
    // An id without an item, which includes the root, is described as a container.
    return item
      ? { label: new dbus.Variant('s', item.label ?? '') }
      : { 'children-display': new dbus.Variant('s', 'submenu') };
  }
}

StatusMenu.configureMembers({
  properties: { Version: { signature: 'u', access: 'read' }, Status: { signature: 's', access: 'read' } },
  methods: {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
    GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
    Event: { inSignature: 'isvu' },
    AboutToShow: { inSignature: 'i', outSignature: 'b' },
  },
});
