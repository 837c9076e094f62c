/*
 * Starts the widget gallery. Sample services are put on window only if it has no sftp yet, and the
 * app is mounted after the locale is set.
 */
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { kitLocale, lastLocale, setLocale } from '../locales';
import { sampleAgent } from './sample_agent';
import { sampleServer, sampleTexts } from './sample_server';
import WidgetGallery from './WidgetGallery.vue';
import '../styles/index.css';

if (!('sftp' in window))
  Object.assign(window, {
    sftp: sampleServer,
    serverText: sampleTexts,
    moved_files_callbacks: { on: () => () => {} },
    ...sampleAgent,
  });

void setLocale(lastLocale()).then(() => {
  createApp(WidgetGallery).use(createPinia()).use(kitLocale).mount('#app');
});
