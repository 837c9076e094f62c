/** Small screens in place of the real ones, so that the page's frame can be tested with all that may ever join it. */
import { type Component, defineComponent, h } from 'vue';
import OpenFtpTabs from '../../src/web/ftp/OpenFtpTabs.vue';
import { registerOpenPart } from '../../src/web/open_parts';
import OpenConsoleTabs from '../../src/web/panels/OpenConsoleTabs.vue';
import type * as registry from '../../src/web/screens';
import type { LeavablePage } from '../../src/web/settings/use_section';
import { useAgentSession } from '../../src/web/stores/agent_session/agent_session';
import { useAppStore } from '../../src/web/stores/app';
import { useConfigStore } from '../../src/web/stores/config';
import { useFtpStore } from '../../src/web/stores/ftp';
import { usePanelStore } from '../../src/web/stores/panel';
import { useTerminalStore } from '../../src/web/stores/terminal';
import OpenServerTabs from '../../src/web/terminal/OpenServerTabs.vue';
import OpenToolTabs from '../../src/web/toolbox/OpenToolTabs.vue';

/**
 * Holds the store functions themselves, not their results. They are called only when a screen is
 * set up, once the app that carries the stores exists. The keys become the names under
 * `window.stores`.
 */
const stores = {
  agent: useAgentSession,
  app: useAppStore,
  config: useConfigStore,
  ftp: useFtpStore,
  panel: usePanelStore,
  terminal: useTerminalStore,
};
/**
 * Derived from the object above, so an entry added there is typed on `window.stores` without
 * another change here.
 */
type Stores = { [Name in keyof typeof stores]: ReturnType<(typeof stores)[Name]> };

declare global {
  interface Window {
    /** For tests to set and read. */
    stores: Stores;
    /** What the next question whether unsaved work may be left is answered with. */
    mayLeave: boolean;
    /**
     * Replaces the whole list rather than adding to it; without names it empties the list.
     */
    openServers(...names: string[]): void;
    /** Whatever is opened for the first time waits for it. */
    arrival?: Promise<void>;
    /** On a server, by its key, or on this machine. */
    openUnsavedWork(resourceKey: string): void;
  }
}

/**
 * One object that goes uncopied into each entry made by `openServers`, so the entries of a list
 * share it.
 */
const NO_LOGIN = {
  host: '',
  port: 22,
  auType: 0,
  user: '',
  pass: '',
  privateKey: '',
  passphrase: '',
  credentialId: '',
  proxyType: 0,
  proxyId: '',
  jumpId: '',
};

// The name serves as `id` and as part of `key`: `openServers('a')` gives `terminal:a`. Equal names
// would therefore give entries with the same key.
window.openServers = (...names) => {
  useTerminalStore().serverList = names.map((name) => ({
    key: `terminal:${name}`,
    id: name,
    name,
    iconName: 'server',
    params: NO_LOGIN,
    status: 0,
    tabList: [],
    activeTabId: '',
  }));
};

window.openUnsavedWork = (resourceKey) => {
  // Belongs to this one piece of work; each call of `openUnsavedWork` gets a flag of its own.
  let unsaved = true;
  registerOpenPart({
    resourceKey,
    tabId: '',
    hasUnsaved: () => unsaved,
    // Looks at `mayLeave` only when the question comes, so a test can set the answer after it has
    // opened the work.
    prepareClose: async () => window.mayLeave,
    async finishClose(committed) {
      // A close that was called off leaves the work unsaved, so `hasUnsaved` still answers true
      // afterwards.
      if (committed) unsaved = false;
      return true;
    },
  });
};

/** As if it came from a file of its own. */
function load(component: Component): () => Promise<{ default: Component }> {
  return async () => {
    // Read at the moment of loading. If no test has set it, awaiting `undefined` goes on at once;
    // otherwise the screen stays away until the promise is settled.
    await window.arrival;
    // Vue takes the component out of `default` only when the loaded object is marked as a module.
    // A real `import()` carries this tag by itself, a plain object doesn't.
    return { default: component, [Symbol.toStringTag]: 'Module' };
  };
}

/** An input keeps what was typed exactly as long as its screen lives. */
function screen(name: string, root = 'div'): () => Promise<{ default: Component }> {
  return load(
    defineComponent({
      name,
      setup() {
        // Runs in the setup of whichever screen is mounted, so `window.stores` is there for a test
        // only after the first one has arrived.
        window.stores = Object.fromEntries(
          Object.entries(stores).map(([key, open]) => [key, open()]),
        ) as Stores;
        return () => h(root, h('input', { 'aria-label': name }));
      },
    }),
  );
}

function section(name: string): () => Promise<{ default: Component }> {
  return load(
    defineComponent({
      setup(_, { expose }) {
        // Only an explicit `false` holds the page back; as long as `mayLeave` is unset, a section
        // may be left.
        expose({ canLeave: async () => window.mayLeave !== false } satisfies LeavablePage);
        return () => h('input', { 'aria-label': `section ${name}` });
      },
    }),
  );
}

/**
 * Also the base that the other screens spread: what they don't override, such as `glyph`, is the
 * terminal's.
 */
const terminal: registry.Screen = {
  name: 'terminal',
  path: '/',
  load: screen('Terminal'),
  title: 'word.terminal',
  glyph: 'icon-terminal',
  tabs: OpenServerTabs,
  hasPane: true,
};

export const screens: typeof registry.screens = [
  terminal,
  {
    ...terminal,
    name: 'ftp',
    path: '/ftp',
    load: screen('FTP'),
    title: 'header.ftp',
    tabs: OpenFtpTabs,
  },
  {
    ...terminal,
    name: 'panel',
    path: '/panel',
    load: screen('Panel'),
    title: 'word.panel',
    tabs: OpenConsoleTabs,
    hasPane: false,
    subpage: { name: 'panelNo', path: '/panel-no', load: screen('console') },
  },
  {
    ...terminal,
    name: 'toolbox',
    path: '/toolbox',
    load: screen('Toolbox'),
    title: 'header.command',
    tabs: OpenToolTabs,
  },
];

export const agentPanel: typeof registry.agentPanel = { load: screen('agent', 'aside') };

export const settingsSections: typeof registry.settingsSections = {
  account: section('account'),
  system: section('system'),
  localWorkspace: section('localWorkspace'),
  settings: section('settings'),
  agentPool: section('agentPool'),
  shortcuts: section('shortcuts'),
  // The real section, so it neither waits for `window.arrival` nor asks `mayLeave` as the small
  // ones do.
  theme: () => import('../../src/web/settings/AppearanceSettings.vue'),
  update: section('update'),
};
