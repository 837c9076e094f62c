/**
 * Texts for choosing what closing the window does; `exit` stops the question and says where to
 * turn it on again.
 */
export default {
  txt: '关闭窗口后：',
  exit: '不再提醒（可在“设置”中重新开启）',
} as const;
