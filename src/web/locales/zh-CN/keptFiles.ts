/**
 * Notices about files left by an interruption: `file` says where the earlier content is kept,
 * while `incomplete` names a possibly partial file to upload again.
 */
export default {
  title: '中断时留下的文件',
  file: '{server}：“{name}”之后又有改动，先前的内容保留在“{path}”。',
  incomplete: '{server}：“{path}”可能不完整，请核对后重新上传。',
} as const;
