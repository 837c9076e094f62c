/*
 * Feeds made-up process output to the diagnostics and checks what a snapshot tells of it: the byte
 * counts, the known markers and whether the preview was exceeded. The last case merges two reports
 * on one error, kept apart from the error's own fields.
 */
import { expect, test } from 'vitest';
import {
  annotateLocalTerminalError,
  getLocalTerminalDiagnostics,
  LocalTerminalProcessDiagnostics,
} from './diagnostics';

test('only known codes are taken from the output, whatever stands beside them', () => {
  const watched = new LocalTerminalProcessDiagnostics('wsl-list-quiet', 5000);
  const errors = Buffer.from(
    [
      '错误代码: Wsl/Service/CreateInstance/E_ACCESSDENIED',
      '错误代码: 0x80070005',
      'password=ERROR_SECRET_VALUE C:\\WSL_E_PRIVATE token=0x11111111',
    ].join('\r\n'),
    'utf16le',
  );
  // The output is cut inside a character.
  watched.receive('stderr', errors.subarray(0, 9));
  // The first 9 bytes end between the two halves of the colon, so the pieces must be joined before
  // they are decoded.
  watched.receive('stderr', errors.subarray(9));
  // The second line is a bare number without a label or component, so it doesn't count.
  watched.receive('stdout', Buffer.from('ERROR_OTHER_SECRET\n0x22222222\ntoken=0x33333333\n'));

  expect(watched.snapshot(5, null)).toMatchObject({
    stage: 'wsl-list-quiet',
    exitCode: 5,
    signal: null,
    stderrBytes: errors.length,
    outputMarkers: ['E_ACCESSDENIED', '0x80070005'],
    outputTruncated: false,
  });
});

test('output past the preview is counted and not searched', () => {
  const watched = new LocalTerminalProcessDiagnostics('wsl-directory', 10_000);
  // The line with the code begins at byte 9019, past the 8192 that are kept.
  const output = `Permission denied\n${'x'.repeat(9000)}\nError code: 0x80070005\n`;
  for (const part of output.match(/.{1,1000}/gs) ?? []) watched.receive('stderr', Buffer.from(part));

  const snapshot = watched.snapshot();
  expect(snapshot).toMatchObject({
    stdoutBytes: 0,
    stderrBytes: output.length,
    outputMarkers: ['permission-denied'],
    outputTruncated: true,
  });
  expect(Object.hasOwn(snapshot, 'exitCode')).toBe(true);
  expect(snapshot.exitCode).toBeUndefined();
});

test('the innermost report wins, and the error itself stays as it was', () => {
  const error = Object.assign(new Error('spawn'), { code: 'EACCES' });
  const before = { ...error };
  const failed = new LocalTerminalProcessDiagnostics('wsl-directory', 10_000).snapshot();
  expect(annotateLocalTerminalError(error, failed)).toBe(error);
  // `failed` already has the keys `stage` and `exitCode`, the latter undefined, so neither is
  // replaced; the startup time is all that is added.
  annotateLocalTerminalError(error, { stage: 'launch-prepare', exitCode: 1, startupElapsedMs: 12 });

  expect(getLocalTerminalDiagnostics(error)).toEqual({ ...failed, startupElapsedMs: 12 });
  expect({ ...error }).toEqual(before);
});
