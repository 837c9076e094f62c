/**
 * Texts for remote files over SFTP: refused pastes, file attributes and permissions. The
 * `clipboard` messages keep causes apart because the remedy differs: after `sourceChanged` the
 * user must copy again, after `changed` paste again, and after `targetChanged` choose anew how to
 * treat equal names. In `mode`, `common` means other users, those who are neither the owner nor in
 * the group.
 */
export default {
  directoryChanged: '当前目录已变化，请重新操作',
  sessionChanged: '连接已变化，请重新操作',
  clipboard: {
    empty: '剪贴板中没有可粘贴的文件',
    unavailable: '这些文件已无法粘贴，请重新复制',
    changed: '剪贴板内容已变化，请重新粘贴',
    sourceChanged: '来源服务器连接已变化，请重新复制文件',
    targetChanged: '目标已有变化，请重新选择如何处理同名文件',
    busy: '该剪切粘贴正在执行，请稍后再试',
    crossServerUnsupported: '暂不支持在不同服务器之间粘贴',
    failed: '粘贴失败',
  },
  table: {
    group: '用户/组',
  },
  attr: {
    subtitle: '查看文件或文件夹的详细信息',
    loadFailed: '文件属性读取失败',
    access: '访问权限',
    time: '时间',
    group: '组',
  },
  mode: {
    tit: '设置权限',
    subtitle: '配置文件或文件夹访问权限',
    read: '读取',
    write: '写入',
    execute: '执行',
    common: '其他用户',
    recursive: '同时应用到文件夹内的所有内容',
    resultTit: '权限修改结果',
  },
} as const;
