/** Types for the parts of the package `x11` that are used here. It has none of its own. */
declare module 'x11' {
  import type { EventEmitter } from 'node:events';

  /** An answer from the server. Returning true tells the package that an error has been handled. */
  type Answer<T> = (error: Error | null, answer: T) => true;

  export interface XEvent {
    name: string;
    /** The window that a property, map or unmap event is about. */
    wid: number;
    /** The window in which a new window was created. */
    parent?: number;
    /**
     * The place of a window that has moved. It is relative to the screen if the window manager sends the
     * event, which it does for every move.
     */
    x?: number;
    y?: number;
    width?: number;
    height?: number;
    /** For property events: the property, and 1 if it was deleted. */
    atom?: number;
    state?: number;
    /**
     * For selection events: who asked, for what, and in which property the answer is, where 0 means a
     * refusal.
     */
    requestor?: number;
    selection?: number;
    target?: number;
    property?: number;
    time?: number;
  }

  export interface XClient extends EventEmitter<{ event: [XEvent]; error: [Error]; end: [] }> {
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    GetAtomName(atom: number, answer: Answer<string>): void;
    /** Offset and length are in units of four bytes. */
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ type: number; format: number; bytesAfter: number; data: Buffer }>,
    ): void;
    /** Mode 0 replaces the property's value, and 2 appends to it. */
    ChangeProperty(
      mode: 0 | 2,
      window: number,
      name: number,
      type: number,
      format: 8 | 32,
      data: Buffer | number[],
    ): void;
    DeleteProperty(window: number, name: number): void;
    QueryTree(window: number, answer: Answer<{ children: number[] }>): void;
    GetGeometry(window: number, answer: Answer<{ width: number; height: number }>): void;
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      answer: Answer<{ destX: number; destY: number }>,
    ): void;
    ConfigureWindow(window: number, values: { x: number; y: number; width?: number; height?: number }): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number } | { overrideRedirect: 0 | 1 }): void;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    DestroyWindow(window: number): void;
    GetWindowAttributes(window: number, answer: Answer<{ mapState: number }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    ConvertSelection(owner: number, selection: number, target: number, property: number, time: number): void;
    GetSelectionOwner(selection: number, answer: Answer<number>): void;
    /** With the owner 0, the selection has no owner. */
    SetSelectionOwner(owner: number, selection: number, time: number): void;
    SendEvent(destination: number, propagate: 0, mask: number, event: object): void;
    /** Sends a message to the window manager or, with the mask 0, to the destination itself. */
    SendClientMessage(
      destination: number,
      window: number,
      type: number,
      format: 32,
      data: number[],
      mask?: 0,
    ): void;
    AllocID(): number;
    /** Windows whose numbers differ only in these bits were created by the same program. */
    readonly display: { resource_mask: number };
    terminate(): void;
  }

  const x11: {
    createClient(
      options: object,
      opened: (error: Error | null, display: { client: XClient; screen: { root: number }[] }) => void,
    ): XClient;
    eventMask: Record<
      'PropertyChange' | 'StructureNotify' | 'SubstructureNotify' | 'SubstructureRedirect',
      number
    >;
  };
  export default x11;
}
