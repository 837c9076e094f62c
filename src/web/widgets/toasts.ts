import { ElMessage } from 'element-plus';
import 'element-plus/es/components/message/style/css';

export function showSuccessToast(text: string): void {
  show('success', text);
}

export function showErrorToast(text: string): void {
  show('error', text);
}

/** In milliseconds. What went wrong, and what to do now, takes longer to read than that all is well. */
const STAYS = { success: 3000, error: 6000 };

/** In pixels from the window's upper edge. Below begins the dialog, with its buttons at the lower end. */
const OVER_DIALOG = 8;

/** One toast at a time: the newest is what counts. */
function show(type: 'success' | 'error', message: string): void {
  ElMessage.closeAll();
  const dialogs = [...document.querySelectorAll('.el-dialog')];
  const isAsking = dialogs.some((dialog) => dialog.checkVisibility());
  const offset = isAsking ? OVER_DIALOG : window.innerHeight * 0.2;
  ElMessage({ type, message, duration: STAYS[type], offset });
}
