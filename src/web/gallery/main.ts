import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { kitLocale, lastLocale, setLocale } from '../locales';
import WidgetGallery from './WidgetGallery.vue';
import '../styles/index.css';

void setLocale(lastLocale()).then(() => {
  createApp(WidgetGallery).use(createPinia()).use(kitLocale).mount('#app');
});
