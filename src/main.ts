import { common } from './common/common';
import { Core } from './core/core';
import { openShell } from './shell';

const shell = openShell();
common.shell = shell;

try {
  if (await shell.takeInstanceLock()) await new Core(shell).run();
  else shell.exitNow(0);
} catch (error) {
  await shell.showFatalBox({
    title: '错误提示',
    text: `应用初始化失败：${error instanceof Error ? error.message : error}`,
    button: '确定',
  });
  shell.exitNow(0);
}
