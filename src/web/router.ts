import { createRouter, createWebHashHistory, type RouteRecordRaw } from 'vue-router';
import AppLayout from './layout/AppLayout.vue';
import { agentPanel, type Screen, screens } from './screens';

declare module 'vue-router' {
  interface RouteMeta {
    /** The screen to which the route belongs, for the title bar and the navigation. */
    screen?: Screen;
    /** Whether the screen stays as it is when the person leaves it. */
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

/** The agent as a screen of its own. `from` in the query is the address to go back to. */
const agentRoute: RouteRecordRaw = {
  path: '/ai-agent',
  name: 'aiAgent',
  component: agentPanel.load,
  props: { pageMode: true },
};

/**
 * Routes are kept behind a "#". The address then keeps its path, so that a reload always finds the page and
 * its files.
 */
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [{ path: '/', component: AppLayout, children: [...screens.flatMap(routesOf), agentRoute] }],
});
