/** Names for what a shell does with a key. They are put into the middle of other sentences. */
export const SHELL_KEYS_TEXTS = {
  KEY_INTERRUPTS: ['中断信号 SIGINT', 'the interrupt signal (SIGINT)', '中斷訊號 SIGINT'],
  KEY_ENDS_INPUT: ['输入结束 EOF', 'the end of input (EOF)', '輸入結束 EOF'],
  KEY_TYPES_LITERALLY: [
    '字面插入下一个控制字符，也是 vim 的可视块模式',
    'inserting the next control character as it is, and vim for selecting blocks',
    '按字面插入下一個控制字元，也是 vim 的可視區塊模式',
  ],
  KEY_SEARCHES_HISTORY: ['历史反向搜索', 'searching the history backwards', '反向搜尋歷史'],
  KEY_GOES_TO_START: ['光标移到行首', 'going to the start of the line', '游標移到行首'],
  KEY_GOES_TO_END: ['光标移到行尾', 'going to the end of the line', '游標移到行尾'],
  KEY_DELETES_TO_START: ['删除到行首', 'deleting to the start of the line', '刪除到行首'],
  KEY_DELETES_TO_END: ['删除到行尾', 'deleting to the end of the line', '刪除到行尾'],
  KEY_DELETES_WORD: ['删除前一个单词', 'deleting the word before the cursor', '刪除前一個單詞'],
  KEY_CLEARS: ['清屏', 'clearing the screen', '清除畫面'],
  KEY_SUSPENDS: ['挂起当前进程', 'suspending the running program', '暫停目前程序'],
  KEY_TYPES_SHIFTED: [
    '输入大写字母或上档字符',
    'typing a capital letter or a shifted character',
    '輸入大寫字母或上檔字元',
  ],
} as const;
