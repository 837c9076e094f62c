/**
 * Title, explanation and input hint for moving files to a typed path.
 */
export default {
  tit: '移动文件',
  subtitle: '将所选项目移动到指定路径',
  pla: '请输入目标路径',
} as const;
