/** Texts about copying, moving and pasting files on a server. */
export const PASTING_TEXTS = {
  PASTE_SOURCE_NOT_CONNECTED: [
    '未找到来源连接',
    'The server that the files come from is no longer connected',
    '未找到來源連線',
  ],
  CLIPBOARD_NOT_WRITTEN: [
    '写入 SFTP 文件剪贴板失败',
    'The files couldn’t be put on the clipboard',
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
    'Files can’t be pasted from one server to another yet',
    '暫不支援在不同伺服器之間貼上 SFTP 檔案',
  ],
  PASTE_SOURCE_CHANGED: [
    '服务器连接配置已变化，请重新复制文件',
    'The server’s connection was changed. Copy the files again',
    '伺服器連線配置已變化，請重新複製檔案',
  ],
  COPY_FOLDER_WITH_CONTENT: [
    '不能同时复制目录及其子项',
    'A folder and something inside it can’t be copied together',
    '不能同時複製目錄及其子項',
  ],
  TARGET_FOLDER_INVALID: ['目标目录无效', 'The target folder isn’t valid', '目標目錄無效'],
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
    'What stands at the target couldn’t be set aside: {reason}',
    '無法隔離原貼上目標：{reason}',
  ],
  PASTE_NOT_INSTALLED: [
    '安装粘贴目标失败：{reason}',
    'The pasted files couldn’t be put in their place: {reason}',
    '安裝貼上目標失敗：{reason}',
  ],
  PASTE_SOURCE_NOT_REMOVED: [
    '目标已写入，但移除来源失败：{reason}',
    'The files were pasted, but the originals couldn’t be removed: {reason}',
    '目標已寫入，但移除來源失敗：{reason}',
  ],
  PASTE_REST_STAYS: [
    '临时内容清理失败：{incoming}',
    'A temporary copy couldn’t be removed: {incoming}',
    '臨時內容清理失敗：{incoming}',
  ],
  PASTE_NOT_RESTORED: [
    '恢复原目标失败：{backup}',
    'What stood at the target couldn’t be put back: {backup}',
    '恢復原目標失敗：{backup}',
  ],
  PASTE_KEPT_AT: [
    '原目标保留在恢复路径：{backup}',
    'What stood at the target is kept at {backup}',
    '原目標保留在恢復路徑：{backup}',
  ],
  PASTE_BACKUP_STAYS: [
    '旧目标备份清理失败：{backup}',
    'The copy of the old target couldn’t be removed: {backup}',
    '舊目標備份清理失敗：{backup}',
  ],
  PASTE_RUNNING: [
    '该剪切粘贴正在执行，请稍后再试',
    'These files are being moved already. Try again later',
    '該剪下貼上正在執行，請稍後再試',
  ],
  PASTE_UNDER_WAY: [
    '这些文件正在粘贴到此目录',
    'These files are being pasted into this folder already',
    '這些檔案正在貼上到此目錄',
  ],
  PASTE_EMPTY: ['没有可粘贴的文件', 'There are no files to paste', '沒有可貼上的檔案'],
  PASTE_REQUEST_INVALID: [
    '粘贴文件及覆盖授权无效',
    'This request to paste isn’t valid',
    '貼上檔案及覆蓋授權無效',
  ],
  PASTE_ASK_AGAIN: [
    '粘贴目标已发生变化，请重新确认覆盖策略：{targets}',
    'What stands at the target has changed. Decide again what to replace: {targets}',
    '貼上目標已發生變化，請重新確認覆蓋策略：{targets}',
  ],
  PASTED_IN_PART: [
    '其中 {count} 项已到达目标',
    '{count} of the files in it are in their new place already',
    '其中 {count} 項已到達目標',
  ],
  PASTED_BUT_UNREAD: [
    '其余已复制，以下没有读取权限：{paths}',
    'All the rest was copied. You don’t have permission to read {paths}',
    '其餘已複製，以下沒有讀取權限：{paths}',
  ],
  PASTED_BUT_PROTECTED: [
    '其余已复制，以下没有写入权限，保持原样：{paths}',
    'All the rest was copied. You don’t have permission to change these, and they stay as they were: {paths}',
    '其餘已複製，以下沒有寫入權限，保持原樣：{paths}',
  ],
  MOVED_BUT_PROTECTED: [
    '其余已移动，以下没有写入权限，保持原样，源文件留在原处：{paths}',
    'All the rest was moved. You don’t have permission to change these, and what was to replace them stays where it was: {paths}',
    '其餘已移動，以下沒有寫入權限，保持原樣，來源檔案留在原處：{paths}',
  ],
  PASTED_BUT_CHANGED: [
    '其余已复制，以下在确认后又被修改，保持原样：{paths}',
    'All the rest was copied. These were changed after you were asked, and stay as they are: {paths}',
    '其餘已複製，以下在確認後又被修改，保持原樣：{paths}',
  ],
  MOVED_BUT_CHANGED: [
    '其余已移动，以下在确认后又被修改，保持原样，源文件留在原处：{paths}',
    'All the rest was moved. These were changed after you were asked and stay as they are, and what was to replace them stays where it was: {paths}',
    '其餘已移動，以下在確認後又被修改，保持原樣，來源檔案留在原處：{paths}',
  ],
  SOME_NOT_PASTED: [
    '{failed}/{total} 个路径粘贴失败：{reason}',
    '{failed} of {total} couldn’t be pasted: {reason}',
    '{failed}/{total} 個路徑貼上失敗：{reason}',
  ],
  PASTE_OVER_SOURCE: [
    '不能覆盖包含来源文件的目录：{endangered}',
    'A folder that holds the files to paste can’t be replaced: {endangered}',
    '不能覆蓋包含來源檔案的目錄：{endangered}',
  ],
  PASTE_LIST_INVALID: ['粘贴文件列表无效', 'This list of files to paste isn’t valid', '貼上檔案列表無效'],
  PASTE_SAME_FOLDER: ['源文件已位于当前目录', 'The files are in this folder already', '原始檔已位於目前目錄'],
  PASTE_INTO_ITSELF: [
    '不能将目录粘贴到自身或其子目录',
    'A folder can’t be pasted into itself or a folder inside it',
    '不能將目錄貼上到自身或其子目錄',
  ],
  PASTE_SAME_NAMES: [
    '多个源文件会写入同一个目标路径',
    'Several of the files have the same name',
    '多個原始檔會寫入同一個目標路徑',
  ],
  SPECIAL_FILE_NOT_PASTED: [
    '{sourcePath}：不支持特殊文件',
    '{sourcePath}: sockets, pipes and devices can’t be pasted',
    '{sourcePath}：不支援特殊檔案',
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
  CLIPBOARD_NO_RECORD: [
    'SFTP 剪贴板内容必须是 JSON 对象',
    'The clipboard holds no list of files',
    'SFTP 剪貼簿內容必須是 JSON 物件',
  ],
  CLIPBOARD_UNKNOWN_FIELD: [
    'SFTP 剪贴板包含不支持的字段',
    'The list of files on the clipboard holds something unknown',
    'SFTP 剪貼簿包含不支援的欄位',
  ],
  CLIPBOARD_VERSION_INVALID: [
    'SFTP 剪贴板版本不受支持',
    'The list of files on the clipboard has an unknown version',
    'SFTP 剪貼簿版本不受支援',
  ],
  CLIPBOARD_KIND_INVALID: [
    'SFTP 剪贴板类型无效',
    'The clipboard holds another kind of list',
    'SFTP 剪貼簿類型無效',
  ],
  CLIPBOARD_OPERATION_INVALID: [
    'SFTP 剪贴板操作无效',
    'The files on the clipboard are neither copied nor cut',
    'SFTP 剪貼簿操作無效',
  ],
  CLIPBOARD_CONNECTION_INVALID: [
    'SFTP 来源连接标识无效',
    'The clipboard doesn’t say which server its files are on',
    'SFTP 來源連線識別無效',
  ],
  CLIPBOARD_SESSION_INVALID: [
    'SFTP 来源会话标识无效',
    'The clipboard doesn’t say which connection its files come from',
    'SFTP 來源工作階段識別無效',
  ],
  CLIPBOARD_COUNT_INVALID: [
    'SFTP 剪贴板路径数量无效',
    'No more than 1,000 files and folders can be copied at once',
    'SFTP 剪貼簿路徑數量無效',
  ],
  CLIPBOARD_PATH_INVALID: [
    'SFTP 剪贴板包含非规范的远端路径',
    'A file with such a name can’t be copied',
    'SFTP 剪貼簿包含非規範的遠端路徑',
  ],
  CLIPBOARD_PATH_TWICE: [
    'SFTP 剪贴板包含重复的远端路径',
    'A file was to be copied twice',
    'SFTP 剪貼簿包含重複的遠端路徑',
  ],
  CLIPBOARD_TIME_INVALID: [
    'SFTP 剪贴板创建时间无效',
    'The clipboard doesn’t say when its files were copied',
    'SFTP 剪貼簿建立時間無效',
  ],
  CLIPBOARD_END_INVALID: [
    'SFTP 剪贴板失效时间无效',
    'The clipboard doesn’t say how long its files may be pasted',
    'SFTP 剪貼簿失效時間無效',
  ],
  CLIPBOARD_LIFETIME_INVALID: [
    'SFTP 剪贴板有效期范围无效',
    'The files on the clipboard could be pasted for too long',
    'SFTP 剪貼簿有效期範圍無效',
  ],
  CLIPBOARD_NONCE_INVALID: [
    'SFTP 剪贴板 nonce 无效',
    'The list of files on the clipboard can’t be told from others',
    'SFTP 剪貼簿 nonce 無效',
  ],
  CLIPBOARD_FROM_FUTURE: [
    'SFTP 剪贴板创建时间晚于当前时间',
    'The files on the clipboard were copied in the future',
    'SFTP 剪貼簿建立時間晚於目前時間',
  ],
  CLIPBOARD_EXPIRED: [
    'SFTP 剪贴板内容已过期',
    'The files were copied too long ago. Copy them again',
    'SFTP 剪貼簿內容已過期',
  ],
  CLIPBOARD_FIELD_MISSING: [
    'SFTP 剪贴板缺少必要字段',
    'The list of files on the clipboard is incomplete',
    'SFTP 剪貼簿缺少必要欄位',
  ],
  CLIPBOARD_CLOCK_INVALID: [
    'SFTP 剪贴板时钟无效',
    'Nobody can tell how old the files on the clipboard are',
    'SFTP 剪貼簿時鐘無效',
  ],
} as const;
