import { createApp } from 'vue';
import { kitLocale } from '../locales';
import Gallery from './Gallery.vue';
import '../styles/index.css';

createApp(Gallery).use(kitLocale).mount('#app');
