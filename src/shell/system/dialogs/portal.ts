/*
 * Asks the desktop portal over the session bus to show a file dialog, and waits for the paths.
 * `openThroughPortal` and `saveThroughPortal` turn their dialog into typed bus options, and
 * `choose` does the rest for both. It connects, starts to listen, sends the request, and then
 * waits for the answer, the end of the service or an abort. The result keeps two cases apart: null
 * lets `LinuxDialogs` fall back to a dialog program, while an empty list is final.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, isAbsolute } from 'node:path';
import type { MessageBus } from '@jellybrick/dbus-next';
import * as dbus from '@jellybrick/dbus-next';
import { pathOfAddress } from '../../../common/file_address';
import type { FileFilter, OpenDialog, SaveDialog } from '../../types';
import { callBus, onBusSignal, openSessionBus } from '../session_bus';

/**
 * Serves both as the destination of the request and as the name whose disappearance ends the wait.
 */
const PORTAL = 'org.freedesktop.portal.Desktop';
const PATTERN = 0;
const CHOSEN = 0;

/** Lets the person choose files in the desktop's own dialog; null where the desktop has none. */
export function openThroughPortal(
  dialog: OpenDialog,
  parent: string,
  signal?: AbortSignal,
): Promise<string[] | null> {
  // `=== true` turns a missing option into false, since a variant of type `b` needs a real
  // boolean. A missing start folder adds no key at all.
  return choose(
    'OpenFile',
    parent,
    dialog.title,
    {
      multiple: new dbus.Variant('b', dialog.several === true),
      directory: new dbus.Variant('b', dialog.folders === true),
      ...(dialog.startFolder && { current_folder: folderOption(dialog.startFolder) }),
      ...filterOption(dialog.filters),
    },
    signal,
  );
}

export function saveThroughPortal(
  dialog: SaveDialog,
  parent: string,
  signal?: AbortSignal,
): Promise<string[] | null> {
  const { title = '', defaultPath, filters } = dialog;
  // `/x/y.json` gives the name `y.json` and the folder `/x`. For a bare `y.json`, `dirname` would
  // give `.`, which means nothing to another process, so no folder is sent.
  return choose(
    'SaveFile',
    parent,
    title,
    {
      current_name: new dbus.Variant('s', basename(defaultPath)),
      ...(isAbsolute(defaultPath) && { current_folder: folderOption(dirname(defaultPath)) }),
      ...filterOption(filters),
    },
    signal,
  );
}

/**
 * The portal takes a folder as bytes that end with a zero byte, not as a string.
 */
const folderOption = (path: string) => new dbus.Variant('ay', Buffer.from(`${path}\0`));

function filterOption(filters: FileFilter[] = []): Record<string, dbus.Variant> {
  if (filters.length === 0) return {};
  const patterns = ({ extensions }: FileFilter) =>
    extensions.map((extension) => [PATTERN, extension === '*' ? '*' : `*.${extension}`]);
  // A filter named JSON with the extension `json` becomes `['JSON', [[0, '*.json']]]`, nested just
  // as the signature says.
  return {
    filters: new dbus.Variant(
      'a(sa(us))',
      filters.map((filter) => [filter.name, patterns(filter)]),
    ),
  };
}

async function choose(
  member: 'OpenFile' | 'SaveFile',
  parent: string,
  title: string,
  options: Record<string, dbus.Variant>,
  signal?: AbortSignal,
): Promise<string[] | null> {
  // An abort gives an empty list, not null, because null would make the caller open a second
  // dialog. Without a signal this promise stays pending, and the answer alone decides the race.
  const abandoned = new Promise<string[]>((leave) => signal?.addEventListener('abort', () => leave([])));
  const bus = await openSessionBus().catch(() => null);
  if (!bus) return null;
  try {
    // This has to be complete before the call below, or a quick answer could arrive while nobody
    // listens.
    const answer = await listenForAnswer(bus);
    await callBus(bus, {
      destination: PORTAL,
      path: '/org/freedesktop/portal/desktop',
      interface: 'org.freedesktop.portal.FileChooser',
      member,
      signature: 'ssa{sv}',
      body: [parent, title, { ...options, handle_token: new dbus.Variant('s', answer.token) }],
    });
    // When the connection to the bus is closed below, the desktop closes the dialog.
    return await Promise.race([answer.paths, abandoned]);
  } catch {
    // This desktop has no such service, or one without file dialogs.
    return null;
  } finally {
    bus.disconnect();
  }
}

/**
 * Listens for the answer before the dialog is requested. It comes as a signal of a request object, whose name
 * follows from the token.
 */
async function listenForAnswer(bus: MessageBus): Promise<{ token: string; paths: Promise<string[]> }> {
  // The hyphens are removed because an element of an object path may contain only letters, digits
  // and underscores.
  const token = `kv${randomUUID().replaceAll('-', '')}`;
  // The bus names a connection like `:1.42`, which becomes `1_42` in the path of the request.
  const sender = (bus as unknown as { name: string }).name.slice(1).replaceAll('.', '_');
  const path = `/org/freedesktop/portal/desktop/request/${sender}/${token}`;
  let settle: (paths: string[]) => void = () => {};
  // A promise runs its function at once, so `settle` is the real one before either listener
  // exists. Only its first call counts.
  const paths = new Promise<string[]>((resolve) => {
    settle = resolve;
  });
  await onBusSignal(
    bus,
    { interface: 'org.freedesktop.portal.Request', member: 'Response', path },
    (body) => {
      const [status, { uris }] = body as [number, { uris?: { value: string[] } }];
      settle(status === CHOSEN ? (uris?.value ?? []).map(pathOfAddress) : []);
    },
  );
  // If the service ends, its dialog disappears, and nothing was chosen.
  await onBusSignal(
    bus,
    { interface: 'org.freedesktop.DBus', member: 'NameOwnerChanged' },
    ([name, , owner]) => {
      // The third value is the new owner. It is empty when the service leaves the bus, but not
      // when the service has just started.
      if (name === PORTAL && !owner) settle([]);
    },
  );
  // The promise is wrapped in an object on purpose. An async function that returned it directly
  // would wait for the answer before the dialog was even requested.
  return { token, paths };
}
