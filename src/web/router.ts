import { createRouter, createWebHashHistory, type RouteRecordRaw } from 'vue-router';
import AppLayout from './layout/AppLayout.vue';
import { agentPanel, type Screen, screens } from './screens';

declare module 'vue-router' {
  interface RouteMeta {
    /** What the title bar and the navigation tell of. */
    screen?: Screen;
    /** Leaving it keeps what is open in it. */
    keepAlive?: boolean;
  }
}

function routesOf(screen: Screen): RouteRecordRaw[] {
  const { name, path, load, subpage } = screen;
  const routes: RouteRecordRaw[] = [{ name, path, component: load, meta: { screen, keepAlive: true } }];
  if (subpage) {
    routes.push({ name: subpage.name, path: subpage.path, component: subpage.load, meta: { screen } });
  }
  return routes;
}

/** The agent fills the window here; `from` in the query says where it came from. */
const agentRoute: RouteRecordRaw = {
  path: '/ai-agent',
  name: 'aiAgent',
  component: agentPanel.load,
  props: { pageMode: true },
};

/** The address keeps its path, so that a reload always finds the page and its files. */
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [{ path: '/', component: AppLayout, children: [...screens.flatMap(routesOf), agentRoute] }],
});
