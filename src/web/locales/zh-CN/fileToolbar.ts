/**
 * Labels for file actions and dropped files; `dropTooEarly` explains that only one transfer runs
 * at a time.
 */
export default {
  actions: '文件操作',
  create: '新建',
  dropTip: '释放以上传到当前目录',
  dropInvalid: '未能识别拖入的文件，请重试',
  dropTooEarly: '一次只能进行一项传输，请在当前传输结束后重新拖入',
} as const;
