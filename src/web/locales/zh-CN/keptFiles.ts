export default {
  title: '中断时移开的文件仍保留着',
  file: '{server}：“{name}”之后又有改动，先前的内容保留在“{path}”。',
  thisMachine: '本机',
  read: '知道了',
} as const;
