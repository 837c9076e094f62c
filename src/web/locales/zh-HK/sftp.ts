/**
 * SFTP texts for Hong Kong. `directoryChanged` and `sessionChanged` ask the user to start the
 * action again, because it was meant for a folder or connection that is no longer the present one.
 * `clipboard.busy` refuses a second paste of the same cut while the first still runs.
 * `mode.recursive` extends a permission change to everything within the folder.
 */
export default {
  directoryChanged: '目前目錄已變化，請重新操作',
  sessionChanged: '連線已變化，請重新操作',
  clipboard: {
    empty: '剪貼簿中沒有可貼上的檔案',
    unavailable: '這些檔案已無法貼上，請重新複製',
    changed: '剪貼簿內容已變化，請重新貼上',
    sourceChanged: '來源伺服器連線已變化，請重新複製檔案',
    targetChanged: '目標已有變化，請重新選擇如何處理同名檔案',
    busy: '該剪下貼上正在執行，請稍後再試',
    crossServerUnsupported: '暫不支援在不同伺服器之間貼上',
    failed: '貼上失敗',
  },
  table: {
    group: '用戶/群組',
  },
  attr: {
    subtitle: '檢視檔案或資料夾的詳細資訊',
    loadFailed: '檔案屬性讀取失敗',
    access: '存取權限',
    time: '時間',
    group: '群組',
  },
  mode: {
    tit: '設定權限',
    subtitle: '配置檔案或資料夾存取權限',
    read: '讀取',
    write: '寫入',
    execute: '執行',
    common: '其他用户',
    recursive: '同時應用到資料夾內的所有內容',
    resultTit: '權限修改結果',
  },
};
