/** Of files that are copied, moved and pasted on a server. */
export const PASTING_TEXTS = {
  PASTE_SOURCE_NOT_CONNECTED: [
    '未找到来源连接',
    'The server that the files come from is no longer connected',
    '未找到來源連線',
  ],
  CLIPBOARD_NOT_WRITTEN: [
    '写入 SFTP 文件剪贴板失败',
    "The files couldn't be put on the clipboard",
    '寫入 SFTP 檔案剪貼簿失敗',
  ],
  PASTE_NOTHING_THERE: [
    'SFTP 剪贴板为空、已过期或已被替换',
    'The clipboard no longer holds these files. Copy them again',
    'SFTP 剪貼簿為空、已過期或已被替換',
  ],
  PASTE_CLIPBOARD_CHANGED: [
    'SFTP 剪贴板内容已变化，请重新粘贴',
    'The clipboard has changed. Paste again',
    'SFTP 剪貼簿內容已變化，請重新貼上',
  ],
  PASTE_TARGET_NOT_CONNECTED: [
    '未找到目标连接',
    'This server is no longer connected. Connect again',
    '未找到目標連線',
  ],
  PASTE_OTHER_SERVER: [
    '暂不支持在不同服务器之间粘贴 SFTP 文件',
    "Files can't be pasted from one server to another yet",
    '暫不支援在不同伺服器之間貼上 SFTP 檔案',
  ],
  PASTE_SOURCE_CHANGED: [
    '服务器连接配置已变化，请重新复制文件',
    "The server's connection was changed. Copy the files again",
    '伺服器連線配置已變化，請重新複製檔案',
  ],
  COPY_FOLDER_WITH_CONTENT: [
    '不能同时复制目录及其子项',
    "A folder and something inside it can't be copied together",
    '不能同時複製目錄及其子項',
  ],
  TARGET_FOLDER_INVALID: ['目标目录无效', "The target folder isn't valid", '目標目錄無效'],
  PASTE_ONLY_INTO_FOLDERS: [
    '粘贴位置必须为目录',
    'Files can be pasted into folders only',
    '貼上位置必須為目錄',
  ],
  PASTE_TARGET_CHANGED: [
    '目标 SFTP 连接已变化，请重新粘贴',
    'The connection to the server has changed. Paste again',
    '目標 SFTP 連線已變化，請重新貼上',
  ],
  PASTE_NAME_CHANGED: [
    '粘贴目标已发生变化：{targetPath}',
    'What stands at the target has changed meanwhile: {targetPath}',
    '貼上目標已發生變化：{targetPath}',
  ],
  PASTE_MOVE_FAILED: [
    '移动远端路径失败：{moveFailure}；回退复制失败：{reason}',
    'Moving failed: {moveFailure}; copying in its place failed too: {reason}',
    '移動遠端路徑失敗：{moveFailure}；回退複製失敗：{reason}',
  ],
  PASTE_NOT_SET_ASIDE: [
    '无法隔离原粘贴目标：{reason}',
    "What stands at the target couldn't be set aside: {reason}",
    '無法隔離原貼上目標：{reason}',
  ],
  PASTE_NOT_INSTALLED: [
    '安装粘贴目标失败：{reason}',
    "The pasted files couldn't be put in their place: {reason}",
    '安裝貼上目標失敗：{reason}',
  ],
  PASTE_SOURCE_NOT_REMOVED: [
    '目标已写入，但移除来源失败：{reason}',
    "The files were pasted, but the originals couldn't be removed: {reason}",
    '目標已寫入，但移除來源失敗：{reason}',
  ],
  PASTE_REST_STAYS: [
    '临时内容清理失败：{incoming}',
    "A temporary copy couldn't be removed: {incoming}",
    '臨時內容清理失敗：{incoming}',
  ],
  PASTE_NOT_RESTORED: [
    '恢复原目标失败：{backup}',
    "What stood at the target couldn't be put back: {backup}",
    '恢復原目標失敗：{backup}',
  ],
  PASTE_KEPT_AT: [
    '原目标保留在恢复路径：{backup}',
    'What stood at the target is kept at {backup}',
    '原目標保留在恢復路徑：{backup}',
  ],
  PASTE_BACKUP_STAYS: [
    '旧目标备份清理失败：{backup}',
    "The copy of the old target couldn't be removed: {backup}",
    '舊目標備份清理失敗：{backup}',
  ],
  PASTE_RUNNING: [
    '该剪切粘贴正在执行，请稍后再试',
    'These files are being moved already. Try again later',
    '該剪下貼上正在執行，請稍後再試',
  ],
  PASTE_EMPTY: ['没有可粘贴的文件', 'There are no files to paste', '沒有可貼上的檔案'],
  PASTE_REQUEST_INVALID: [
    '粘贴文件及覆盖授权无效',
    "This request to paste isn't valid",
    '貼上檔案及覆蓋授權無效',
  ],
  PASTE_ASK_AGAIN: [
    '粘贴目标已发生变化，请重新确认覆盖策略：{targets}',
    'What stands at the target has changed. Decide again what to replace: {targets}',
    '貼上目標已發生變化，請重新確認覆蓋策略：{targets}',
  ],
  SOME_NOT_PASTED: [
    '{failed}/{total} 个路径粘贴失败：{reason}',
    "{failed} of {total} couldn't be pasted: {reason}",
    '{failed}/{total} 個路徑貼上失敗：{reason}',
  ],
  PASTE_OVER_SOURCE: [
    '不能覆盖包含来源文件的目录：{endangered}',
    "A folder that holds the files to paste can't be replaced: {endangered}",
    '不能覆蓋包含來源檔案的目錄：{endangered}',
  ],
  PASTE_LIST_INVALID: ['粘贴文件列表无效', "This list of files to paste isn't valid", '貼上檔案列表無效'],
  PASTE_SAME_FOLDER: ['源文件已位于当前目录', 'The files are in this folder already', '原始檔已位於目前目錄'],
  PASTE_INTO_ITSELF: [
    '不能将目录粘贴到自身或其子目录',
    "A folder can't be pasted into itself or a folder inside it",
    '不能將目錄貼上到自身或其子目錄',
  ],
  PASTE_SAME_NAMES: [
    '多个源文件会写入同一个目标路径',
    'Several of the files have the same name',
    '多個原始檔會寫入同一個目標路徑',
  ],
  LINK_NOT_PASTED: [
    '{sourcePath}：不支持符号链接或特殊文件',
    "{sourcePath}: links and special files can't be pasted",
    '{sourcePath}：不支援符號連結或特殊檔案',
  ],
  PASTE_SESSION_CHANGED: [
    '目标 SFTP 连接已变化',
    'The connection to the server has changed',
    '目標 SFTP 連線已變化',
  ],
  NO_TEMPORARY_NAME: [
    '无法生成不冲突的 SFTP 临时路径',
    'No free name for a temporary copy was found on the server',
    '無法生成不衝突的 SFTP 臨時路徑',
  ],
  CLIPBOARD_TOO_LARGE: [
    'SFTP 剪贴板内容超过大小限制',
    'Too many files for the clipboard',
    'SFTP 剪貼簿內容超過大小限制',
  ],
} as const;
