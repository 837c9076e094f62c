export const AGENT_TEXTS = {
  AGENT_NO_PROVIDER: [
    '未配置可用的 AI 服务商',
    'No AI provider is enabled. Set one up in the AI settings',
    '未設定可用的 AI 服務商',
  ],
  AGENT_PROVIDER_UNSUITABLE: [
    '当前服务商 {name} 没有可用的 Agent 推理适配器',
    "The agent can't work with the AI provider {name}. Choose another one",
    '目前的服務商 {name} 沒有可用的 Agent 推理適配器',
  ],
  AGENT_NO_MODEL: [
    '没有可用的 Agent 模型',
    'No AI model is selected that the agent can use',
    '沒有可用的 Agent 模型',
  ],
  AGENT_KEY_UNUSABLE: [
    'AI 服务商 API Key 不可用',
    "The AI provider's API key can't be used. Enter it again in the AI settings",
    'AI 服務商 API Key 不可用',
  ],
  AGENT_TOOLS_TOO_LONG: [
    'Agent 工具定义超过模型上下文预算：工具约 {tools} tokens，上下文窗口 {window} tokens',
    "This model reads too little for the agent's tools: they take about {tools} tokens of its {window}. Choose another one",
    'Agent 工具定義超過模型上下文預算：工具約 {tools} tokens，上下文視窗 {window} tokens',
  ],
  AGENT_CONVERSATION_TOO_LONG: [
    'Agent 上下文超过模型输入预算：预计 {needed} tokens，可用 {available} tokens',
    'The conversation is longer than this model can read: about {needed} tokens, and {available} are free. Start a new one',
    'Agent 上下文超過模型輸入預算：預計 {needed} tokens，可用 {available} tokens',
  ],
  AGENT_TOO_MANY_ROUNDS: [
    'Agent 已达到最大迭代次数 {count}',
    'The agent has asked the model {count} times, as often as it may. Tell it what is left to do',
    'Agent 已達到最大迭代次數 {count}',
  ],
  AGENT_CALL_LOST: [
    '工具 {names} 在应用退出时仍在执行，结果未知，禁止自动重放',
    "{names} was still running when the program ended. Nobody knows how it went, so it isn't repeated by itself",
    '工具 {names} 在程式結束時仍在執行，結果未知，禁止自動重複執行',
  ],
  AGENT_NO_PLAN: [
    '模型没有给出可用的计划。请重新运行，或换一个模型',
    'The model gave no plan that can be used. Run the task again, or choose another model',
    '模型沒有給出可用的計劃。請重新執行，或換一個模型',
  ],
  AGENT_RUN_LOST: [
    'Agent 运行上下文已失效',
    'The task has lost its place. Run it again',
    'Agent 執行上下文已失效',
  ],
  AGENT_MACHINE_CHANGED: [
    '此连接在任务开始后已更改，未执行任何操作；请发起新的任务（{changes}）',
    'This connection has changed since the task began, so nothing was done. Start a new task ({changes})',
    '此連線在任務開始後已更改，未執行任何操作；請發起新的任務（{changes}）',
  ],
  AGENT_CHANGE_ELSEWHERE: [
    '该文件是在另一台机器上修改的，此连接此后已更改，未回滚（{changes}）',
    'The file was changed on another machine: this connection has been changed since, so nothing was restored ({changes})',
    '該檔案是在另一台機器上修改的，此連線此後已更改，未還原（{changes}）',
  ],
} as const;
