/*
 * Shows dialogs by running a fixed script in `osascript` or PowerShell. Each request becomes one
 * JSON object, whose `kind` selects the branch in the script, and the printed JSON comes back as a
 * list of paths. `ScriptedDialogs` holds what both platforms share, while the two exported
 * functions supply the way to start the script. No state is kept between dialogs.
 */
import { resolveWindowsPowerShellLocation } from '../../../class/windows_powershell';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { OpenDialog, SaveDialog } from '../../types';
import { type RunTool, ToolError } from '../tools';
import type { Dialogs, Message } from './types';

/**
 * The fields of the dialog lie beside `kind`, as in `{"kind":"save","defaultPath":"/x/y.json"}`.
 * Both scripts read these names, so renaming a field means changing them too.
 */
type Request =
  ({ kind: 'tell' } & Message) | ({ kind: 'open' } & OpenDialog) | ({ kind: 'save' } & SaveDialog);

/**
 * The dialogs on macOS and Windows, shown by a script that the system runs. The script gets the request as
 * data, never as a part of its own text, and prints the answer as JSON.
 */
class ScriptedDialogs implements Dialogs {
  constructor(private readonly runScript: (request: string, signal?: AbortSignal) => Promise<string>) {}

  async tell(message: Message): Promise<void> {
    await this.show({ kind: 'tell', ...message });
  }

  async open(dialog: OpenDialog, _parent = '', signal?: AbortSignal): Promise<string[]> {
    return ((await this.show({ kind: 'open', ...dialog }, signal)) ?? []) as string[];
  }

  async save(dialog: SaveDialog, _parent = '', signal?: AbortSignal): Promise<string[]> {
    return ((await this.show({ kind: 'save', ...dialog }, signal)) ?? []) as string[];
  }

  /** Shows a dialog; null when the person cancelled it, which macOS reports as a failure. */
  private async show(request: Request, signal?: AbortSignal): Promise<unknown> {
    try {
      // Empty output isn't valid JSON, so it is read as null, which `open` and `save` turn into an
      // empty list.
      return JSON.parse((await this.runScript(JSON.stringify(request), signal)) || 'null');
    } catch (error) {
      // A missing program is no answer of the person, so that error goes on to the caller, as do a
      // `Refusal` and output that can't be parsed.
      if (error instanceof ToolError && !error.isMissing) return null;
      throw error;
    }
  }
}

/**
 * The request is a separate argument after the script, and reaches its `run` function as the first
 * element of the list.
 */
export function macosDialogs(run: RunTool): Dialogs {
  return new ScriptedDialogs((request, signal) =>
    run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MACOS_SCRIPT, request], { signal }),
  );
}

/**
 * `[].concat` makes a list of one path or of several, and `String` turns each into text. For
 * `/x/y.json` the last slash is at 2, so the folder is `/x` and the name `y.json`. For `/y.json`
 * it is at 0 and no folder is given. One `*` among the extensions lifts the restriction for all
 * filters.
 */
const MACOS_SCRIPT = `
function run([text]) {
  const request = JSON.parse(text);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  const { title, folders, several, filters = [] } = request;
  const prompt = title ? { withPrompt: title } : {};
  const paths = (chosen) => JSON.stringify([].concat(chosen).map(String));
  if (request.kind === 'tell') {
    app.displayDialog(request.text, { withTitle: title, buttons: [request.button], defaultButton: 1, withIcon: 'stop' });
    return 'null';
  }
  if (request.kind === 'save') {
    const at = request.defaultPath.lastIndexOf('/');
    const place = at > 0 ? { defaultLocation: Path(request.defaultPath.slice(0, at)) } : {};
    return paths(app.chooseFileName({ ...prompt, ...place, defaultName: request.defaultPath.slice(at + 1) }));
  }
  const place = request.startFolder ? { defaultLocation: Path(request.startFolder) } : {};
  const options = { ...prompt, ...place, multipleSelectionsAllowed: several === true };
  if (folders) return paths(app.chooseFolder(options));
  const types = filters.flatMap((filter) => filter.extensions);
  return paths(app.chooseFile(types.length === 0 || types.includes('*') ? options : { ...options, ofType: types }));
}`;

export function windowsDialogs(run: RunTool, systemRoot = process.env.SystemRoot): Dialogs {
  return new ScriptedDialogs((request, signal) => {
    // PowerShell is looked up for each dialog, so a failure rejects that call and not the creation
    // of the dialogs.
    const powerShell = resolveWindowsPowerShellLocation(systemRoot);
    if (!powerShell) throw new Refusal(say('NO_SYSTEM_POWERSHELL'));
    // Base64 has no quote marks, so the data can't end the literal it is put into below. The
    // script decodes it as UTF-8, the encoding that `Buffer.from` uses here.
    const data = Buffer.from(request).toString('base64');
    const script = `$data = '${data}'; ${WINDOWS_SCRIPT}`;
    // Windows Forms dialogs need a single-threaded apartment, hence `-STA`. `-Command` takes
    // everything after it as the script, so it must come last.
    return run(
      powerShell.executablePath,
      ['-NoLogo', '-NoProfile', '-NonInteractive', '-STA', '-Command', script],
      { signal },
    );
  });
}

/**
 * `Stop` makes any error end the script, instead of letting it go on and print an empty list. The
 * output is set to UTF-8 so that names outside the console's code page survive. `-InputObject`
 * keeps a single path a list, where a pipe would unwrap it. A filter becomes `JSON|*.json`, and
 * several are joined by another `|`.
 */
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = [System.Text.UTF8Encoding]::new($false)
Add-Type -AssemblyName System.Windows.Forms
$request = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($data)) | ConvertFrom-Json
$chosen = @()
if ($request.kind -eq 'tell') {
  [void][Windows.Forms.MessageBox]::Show($request.text, $request.title, 'OK', 'Error')
} elseif ($request.folders) {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog
  $dialog.Description = $request.title
  if ($dialog.ShowDialog() -eq 'OK') { $chosen = @($dialog.SelectedPath) }
} else {
  if ($request.kind -eq 'save') {
    $dialog = New-Object Windows.Forms.SaveFileDialog
    $dialog.FileName = Split-Path -Leaf $request.defaultPath
    $dialog.InitialDirectory = Split-Path $request.defaultPath
  } else {
    $dialog = New-Object Windows.Forms.OpenFileDialog
    $dialog.Multiselect = $request.several -eq $true
    $dialog.InitialDirectory = $request.startFolder
  }
  $dialog.Title = $request.title
  $dialog.Filter = @($request.filters | Where-Object { $_ } | ForEach-Object {
    $_.name + '|' + (@($_.extensions | ForEach-Object { '*.' + $_ }) -join ';')
  }) -join '|'
  if ($dialog.ShowDialog() -eq 'OK') { $chosen = @($dialog.FileNames) }
}
[Console]::Out.Write((ConvertTo-Json -InputObject $chosen -Compress))`;
