export default {
  empty: {
    title: '选择一个工具开始使用',
    description: '在一个工作区中管理登录凭证、常用命令与 AI Agent 配置。',
    feature1: '统一保存和管理登录凭证',
    feature2: '整理可复用的常用命令',
    feature3: '配置 AI Agent 服务商与模型',
  },
};
