// Runs before anything is drawn, so that the page never shows the other theme first.
const theme = localStorage.getItem('THEME');
const isDark = theme === 'system' ? matchMedia('(prefers-color-scheme: dark)').matches : theme === 'dark';
document.documentElement.dataset.theme = isDark ? 'dark' : '';
