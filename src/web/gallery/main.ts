import { createApp } from 'vue';
import { kitLocale } from '../locales';
import WidgetGallery from './WidgetGallery.vue';
import '../styles/index.css';

createApp(WidgetGallery).use(kitLocale).mount('#app');
