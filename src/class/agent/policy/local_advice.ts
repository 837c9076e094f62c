import type { LocalAgentContextCode } from '../../../rules/local_agent_codes';

/** What the model can do about a failure on this machine, of which it gets only the code. */
const ADVICE: { readonly [code in LocalAgentContextCode]?: string } = {
  LOCAL_AGENT_DIRECTORY_INVALID:
    '没有这个文件或文件夹，或路径写法不可用：变量不会展开，请写绝对路径；相对路径从初始目录算起，初始目录写作 "."',
  LOCAL_AGENT_INVALID_INPUT: '参数不合法：请对照工具说明检查每个参数',
  LOCAL_AGENT_FILE_CONFLICT: '文件已存在，或内容与预期不同：请用 native_file_stat 重新查看后再试',
  LOCAL_AGENT_LIMIT_EXCEEDED:
    '超过此工具的大小或数量上限，或磁盘已满：请缩小范围、分批处理，或先查看剩余空间',
  LOCAL_AGENT_CAPABILITY_UNAVAILABLE: '此工具不支持这类文件或操作：请改用其他工具',
  LOCAL_AGENT_PERMISSION_DENIED: '当前账户或任务的权限不允许此操作',
  LOCAL_AGENT_SECRET_FILE: '此文件可能含有密码或密钥，本机的这类文件不可读取或修改，请让用户自行处理',
  LOCAL_AGENT_TIMED_OUT: '已超时：请先查看实际状态，再决定是否重试',
  LOCAL_AGENT_RESULT_UNKNOWN: '不知道是否已经完成：请先查看实际状态，不要直接重复',
};

const isKnown = (code: unknown): code is keyof typeof ADVICE =>
  typeof code === 'string' && Object.hasOwn(ADVICE, code);

export const adviceOn = (error: unknown): { advice?: string } =>
  isKnown(error) ? { advice: ADVICE[error] } : {};
