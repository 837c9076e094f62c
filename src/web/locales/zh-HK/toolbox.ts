/**
 * Texts for the toolbox before a tool is chosen.
 */
export default {
  empty: {
    title: '選擇一個工具開始使用',
    description: '在一個工作區中管理登入憑證、常用命令與 AI Agent 配置。',
    feature1: '統一儲存和管理登入憑證',
    feature2: '整理可重用的常用命令',
    feature3: '配置 AI Agent 服務商與模型',
  },
};
