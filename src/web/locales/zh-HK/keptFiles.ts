export default {
  title: '中斷時移開的檔案仍保留著',
  file: '{server}：「{name}」之後又有改動，先前的內容保留在「{path}」。',
  thisMachine: '本機',
  read: '知道了',
};
