/** Texts of the page's end of the bridge to the main process. */
export const PAGE_TEXTS = {
  FIND_IN_PAGE: ['在页面中查找', 'Find in page', '在頁面中尋找'],
  NO_ANSWER: [
    '程序没有回应，操作可能已经执行。',
    'The app doesn’t answer. What you asked for may have been done all the same.',
    '程式沒有回應，操作可能已經執行。',
  ],
  TEXT_FILE_TOO_LARGE: ['文件大小超过 2MB 限制', 'The file is larger than 2 MB', '檔案大小超過 2MB 限制'],
} as const;
