import { ElMessage } from 'element-plus';
import 'element-plus/es/components/message/style/css';

export function showSuccessToast(text: string): void {
  show('success', text);
}

export function showErrorToast(text: string): void {
  show('error', text);
}

/** Milliseconds. An error takes longer to read than a success, since it also says what to do. */
const STAYS = { success: 3000, error: 6000 };

/** Pixels from the top of the window. An open dialog begins below that, with its buttons at the lower end. */
const OVER_DIALOG = 8;

/** Shows one toast at a time, since the newest matters most. */
function show(type: 'success' | 'error', message: string): void {
  ElMessage.closeAll();
  const dialogs = [...document.querySelectorAll('.el-dialog')];
  const isAsking = dialogs.some((dialog) => dialog.checkVisibility());
  const offset = isAsking ? OVER_DIALOG : window.innerHeight * 0.2;
  ElMessage({ type, message, duration: STAYS[type], offset });
}
