import { createRouter, createWebHashHistory, type RouteRecordRaw } from 'vue-router';
import AppLayout from './layout/AppLayout.vue';
import { agentPanel, screens } from './screens';

const PATHS = { terminal: '', panel: 'panel', panelNo: 'panel-no', ftp: 'ftp', toolbox: 'toolbox' } as const;
type ScreenName = keyof typeof PATHS;

function screenRoutes(): RouteRecordRaw[] {
  return (Object.keys(PATHS) as ScreenName[]).flatMap((name) => {
    const component = screens[name];
    return component ? [{ path: PATHS[name], name, component, meta: { keepAlive: true } }] : [];
  });
}

/** The agent's panel fills the page here; `from` in the query says where it came from. */
function agentRoute(): RouteRecordRaw[] {
  const component = agentPanel.load;
  return component ? [{ path: 'ai-agent', name: 'aiAgent', component, props: { pageMode: true } }] : [];
}

/** The address keeps its path, so that a reload always finds the page and its files. */
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [{ path: '/', component: AppLayout, children: [...screenRoutes(), ...agentRoute()] }],
});
