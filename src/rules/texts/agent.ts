/**
 * Wording for what can stop, refuse or end an agent's task, one code per case, as a tuple of
 * Simplified Chinese, English and Traditional Chinese. The `TEXTS` table takes these entries in,
 * and `textOf` picks one by the position of the locale, so the order within a tuple matters. A
 * name in braces is a value that the caller must pass: `AGENT_TOOLS_TOO_LONG` needs `tools` and
 * `window`. `TextValues` reads these names from the first text, which works because `as const`
 * keeps the strings as literal types. `AGENT_TEXTS` is spread first, so a later table with the
 * same code would replace an entry here.
 */
export const AGENT_TEXTS = {
  AGENT_CONVERSATION_UNREADABLE: ['无法解密的对话', "Conversation that can't be decrypted", '無法解密的對話'],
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
  AGENT_NO_ANSWER: [
    '模型没有写出回答。可以继续追问，或换一个模型再试',
    'The model has written no answer. Ask again, or try another model',
    '模型沒有寫出回答。可以繼續追問，或換一個模型再試',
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
  AGENT_RUN_LOST: [
    'Agent 运行上下文已失效',
    'The task has lost its place. Run it again',
    'Agent 執行上下文已失效',
  ],
  AGENT_STILL_AT_WORK: ['Agent 运行仍在处理中', 'The task is still at work', 'Agent 執行仍在處理中'],
  AGENT_STOP_BEFORE_DELETING: [
    'Agent 运行仍在处理中，请先停止后再删除',
    'The task is still at work. Stop it before you delete it',
    'Agent 執行仍在處理中，請先停止後再刪除',
  ],
  AGENT_CANNOT_STOP: [
    'Agent 运行当前不可停止',
    "This task has not begun here, so it can't be stopped",
    'Agent 執行目前不可停止',
  ],
  AGENT_RUN_ENDED: ['Agent 运行已经结束', 'The task has ended already', 'Agent 執行已經結束'],
  AGENT_NOTHING_ASKED: [
    'Agent 当前没有等待审批的操作',
    'Nothing of this task waits for an approval any more',
    'Agent 目前沒有等待審批的操作',
  ],
  AGENT_BEING_DECIDED: [
    'Agent 审批正在处理中',
    'This approval is being dealt with already',
    'Agent 審批正在處理中',
  ],
  AGENT_NOT_INTERRUPTED: [
    '只有被中断的 Agent 运行可以恢复',
    'Only a task that was interrupted can go on',
    '只有被中斷的 Agent 執行可以恢復',
  ],
  AGENT_CONVERSATION_ARCHIVED: [
    'Agent 会话已归档，不可继续',
    'The conversation is archived. Take it back to go on with it',
    'Agent 會話已封存，不可繼續',
  ],
  AGENT_CONVERSATION_AT_WORK: [
    'Agent 会话仍有运行中的任务',
    'Another task of this conversation is still at work',
    'Agent 會話仍有執行中的任務',
  ],
  AGENT_CANNOT_RETRY: [
    'Agent 运行当前不可重试',
    'Only a task that has failed or was stopped can be run again',
    'Agent 執行目前不可重試',
  ],
  AGENT_TOOL_CHANGED: [
    '工具或版本已变化，请重新发起审批',
    'The program was updated since this was asked. Run the task again to be asked anew',
    '工具或版本已變化，請重新發起審批',
  ],
  AGENT_CALL_CHANGED: [
    '工具参数、目标或临时执行内容已失效，请重新发起审批',
    'This is no longer what was asked about. Run the task again to be asked anew',
    '工具參數、目標或臨時執行內容已失效，請重新發起審批',
  ],
  AGENT_MODE_FORBIDS: [
    '当前权限模式不允许此操作，只能拒绝',
    'The permission mode that you have chosen since forbids this, so it can only be denied',
    '目前的權限模式不允許此操作，只能拒絕',
  ],
  AGENT_SECRET_LOST: [
    '此调用含有未保存的敏感内容，程序重启后不可批准，只能拒绝',
    'What was asked about held a secret, which is never stored and was lost when the program ended. It can only be denied',
    '此調用含有未儲存的敏感內容，程式重新啟動後不可批准，只能拒絕',
  ],
  AGENT_CALL_DECIDED: ['工具调用不在等待审批状态', 'This was decided already', '工具調用不在等待審批狀態'],
  AGENT_RUN_GONE: ['Agent 运行不存在', 'The task was deleted', 'Agent 執行不存在'],
  AGENT_CONVERSATION_GONE: ['Agent 会话不存在', 'The conversation was deleted', 'Agent 會話不存在'],
  AGENT_CALL_GONE: [
    'Agent 工具调用不存在',
    'What was asked about is gone from the records',
    '工具調用不存在',
  ],
  AGENT_GRANT_GONE: ['Agent 授权不存在', 'This permission was deleted', 'Agent 授權不存在'],
  AGENT_TASK_EMPTY: ['Agent 任务不能为空', 'Write what the agent is to do', 'Agent 任務不能為空'],
  AGENT_TASK_TOO_LONG: ['Agent 任务内容过长', 'The task is too long', 'Agent 任務內容過長'],
  AGENT_TITLE_EMPTY: ['Agent 会话标题不能为空', 'A conversation needs a name', 'Agent 會話標題不能為空'],
  AGENT_TITLE_TOO_LONG: ['Agent 会话标题过长', 'The name is too long', 'Agent 會話標題過長'],
  AGENT_SCOPE_REFUSED: ['授权范围错误', "This can't be allowed for that long", '授權範圍錯誤'],
  AGENT_SCOPE_EXACT: [
    '此工具只能按本次或相同参数授权',
    'This can only be allowed once, or for the very same call',
    '此工具只能按本次或相同參數授權',
  ],
  AGENT_SCOPE_ONCE: [
    '破坏性工具不能创建持续授权',
    'What can destroy something can only be allowed once',
    '破壞性工具不能建立持續授權',
  ],
  AGENT_SCOPE_SECRET: [
    '敏感文件只能按本次调用授权',
    'A file that may hold secrets can only be allowed once',
    '敏感檔案只能按本次調用授權',
  ],
  AGENT_CALL_DONE: [
    '工具调用已执行、已拒绝或结果未知，禁止重复执行',
    'This was done or denied already, or nobody knows how it went. It is not repeated',
    '工具調用已執行、已拒絕或結果未知，禁止重複執行',
  ],
  AGENT_CHECKPOINT_DAMAGED: [
    'Agent 运行检查点损坏或版本不受支持',
    "What was stored of the task is damaged or of another version, so it can't go on",
    'Agent 執行檢查點損壞或版本不受支援',
  ],
  AGENT_RECORDS_UNREADABLE: [
    'Agent 持久化初始化失败：{reason}',
    "The agent's records can't be opened: {reason}",
    'Agent 持久化初始化失敗：{reason}',
  ],
  AGENT_RECORDS_UNWRITABLE: [
    'Agent 持久化写入失败：{reason}',
    "The agent's records can't be written: {reason}",
    'Agent 持久化寫入失敗：{reason}',
  ],
  AGENT_RESOURCE_GONE: [
    '请求的 Agent 资源不可用：{name}',
    "This resource can't be used any more: {name}",
    '請求的 Agent 資源不可用：{name}',
  ],
  AGENT_MACHINE_CHANGED: [
    '此连接在任务开始后已更改，未执行任何操作；请发起新的任务（{changes}）',
    'This connection has changed since the task began, so nothing was done. Start a new task ({changes})',
    '此連線在任務開始後已更改，未執行任何操作；請發起新的任務（{changes}）',
  ],
  AGENT_FOUND_CHANGED: [
    '确认时看到的内容已改变，未执行任何操作：{what}',
    'This is no longer as it was when you were asked, so nothing was done: {what}',
    '確認時看到的內容已改變，未執行任何操作：{what}',
  ],
  AGENT_CHANGE_ELSEWHERE: [
    '该文件是在另一台机器上修改的，此连接此后已更改，未回滚（{changes}）',
    'The file was changed on another machine: this connection has been changed since, so nothing was restored ({changes})',
    '該檔案是在另一台機器上修改的，此連線此後已更改，未還原（{changes}）',
  ],
} as const;
