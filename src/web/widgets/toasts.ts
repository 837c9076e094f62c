import { ElMessage } from 'element-plus';
import 'element-plus/es/components/message/style/css';

export function showSuccessToast(text: string): void {
  show('success', text);
}

export function showErrorToast(text: string): void {
  show('error', text);
}

/** One toast at a time: the newest is what counts. */
function show(type: 'success' | 'error', message: string): void {
  ElMessage.closeAll();
  ElMessage({ type, message, offset: window.innerHeight * 0.2 });
}
