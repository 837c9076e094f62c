/** The part of the package `x11` that we use; it has no types of its own. */
declare module 'x11' {
  import type { EventEmitter } from 'node:events';

  /** True tells the package that an error has been taken care of. */
  type Answer<T> = (error: Error | null, answer: T) => true;

  export interface XEvent {
    name: string;
    /** The window that a property, map or unmap event is about. */
    wid: number;
    /** Of the event that tells of a new window: where it was made. */
    parent?: number;
    /** Of a window that has moved: on the screen when the window manager tells it, which it does for every move. */
    x?: number;
    y?: number;
    width?: number;
    height?: number;
    /** Of a property event: the property, and whether it was deleted (1). */
    atom?: number;
    state?: number;
    /** Of a selection event: who asked for what, and where the answer lies, 0 for a refusal. */
    requestor?: number;
    selection?: number;
    target?: number;
    property?: number;
    time?: number;
  }

  export interface XClient extends EventEmitter<{ event: [XEvent]; error: [Error]; end: [] }> {
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    GetAtomName(atom: number, answer: Answer<string>): void;
    /** Offset and length count in units of four bytes. */
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ type: number; format: number; bytesAfter: number; data: Buffer }>,
    ): void;
    /** Replaces (0) or appends (2). */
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
    /** Nobody owns the selection with owner 0. */
    SetSelectionOwner(owner: number, selection: number, time: number): void;
    SendEvent(destination: number, propagate: 0, mask: number, event: object): void;
    /** Goes to whoever manages windows, unless a mask says otherwise. */
    SendClientMessage(
      destination: number,
      window: number,
      type: number,
      format: 32,
      data: number[],
      mask?: 0,
    ): void;
    AllocID(): number;
    /** These bits of a number differ between what one program has made. */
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
