import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { kitLocale, lastLocale, setLocale } from '../locales';
import { sampleServer } from './sample_server';
import WidgetGallery from './WidgetGallery.vue';
import '../styles/index.css';

if (!('sftp' in window)) Object.assign(window, { sftp: sampleServer });

void setLocale(lastLocale()).then(() => {
  createApp(WidgetGallery).use(createPinia()).use(kitLocale).mount('#app');
});
