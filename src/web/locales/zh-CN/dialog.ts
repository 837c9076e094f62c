/**
 * General dialog texts; `system` spells out a path through the macOS settings, so its steps must
 * match the names shown there.
 */
export default {
  tips: '请确认',
  answerByKey: '按 Ctrl+F6 作答',
  warning: '警告',
  break: '终止',
  system: '系统设置 → 隐私与安全性 → 自动化 → Kelvo终端 → 启用 “System Events”',
} as const;
