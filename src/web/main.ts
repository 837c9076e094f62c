import { createPinia } from 'pinia';
import { createApp } from 'vue';
import App from './App.vue';
import { useLoginOffers } from './account/use_login_offers';
import { kitLocale, lastLocale, setLocale } from './locales';
import { guardUnload } from './open_parts';
import { router } from './router';
import { useCloudAccountStore } from './stores/cloud_account';
import { useMonitorStore } from './stores/monitor';
import './styles/index.css';
import InteractiveDiv from './widgets/InteractiveDiv.vue';
import { keepToComposition } from './widgets/key_events';

window.addEventListener('keydown', keepToComposition, { capture: true });

// The texts load while the first screen does.
const texts = setLocale(lastLocale());

const app = createApp(App).component('InteractiveDiv', InteractiveDiv);
app.use(kitLocale).use(createPinia()).use(router);

const account = useCloudAccountStore();
window.sync_callbacks.on(useMonitorStore().updateSync);
useLoginOffers();

void texts.then(() => app.mount('#app'));
window.addEventListener('beforeunload', guardUnload);
// This is the last event of a document. After `beforeunload`, the page may still stay open.
window.addEventListener('pagehide', account.stopAccountStateMonitoring, { once: true });
