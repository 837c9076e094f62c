import { createApp } from 'vue';
import App from './App.vue';
import { kitLocale, lastLocale, setLocale } from './locales';
import './styles/index.css';

await setLocale(lastLocale());

createApp(App).use(kitLocale).mount('#app');
