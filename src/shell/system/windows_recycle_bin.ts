/*
 * Starts Windows PowerShell with a script that compiles a small C# program and has the Windows
 * shell recycle one item. The TypeScript part only puts the script together: first the path as
 * data, then the fixed text with the C# source in it. There, Take queues the deletion together
 * with a sink and performs it. The sink aborts a deletion that isn't bound for the recycle bin,
 * and notes afterwards whether an item arrived there. Without that note Take throws, which ends
 * the script as failed, and the runner reports that to the caller.
 */
import { resolveWindowsPowerShellLocation } from '../../class/windows_powershell';
import type { RunTool } from './tools';

/**
 * Moves an item to the recycle bin of Windows. This code has never been run. The script gets the path as
 * data, never as a part of its text.
 */
export async function moveToWindowsRecycleBin(
  path: string,
  run: RunTool,
  systemRoot = process.env.SystemRoot,
): Promise<void> {
  // For the system root "C:\Windows" this is
  // "C:\Windows\System32\WindowsPowerShell\v1.0\powershell.exe".
  const powerShell = resolveWindowsPowerShellLocation(systemRoot);
  // Nothing has been started yet, so the item is still in its place.
  if (!powerShell) throw new Error('找不到受信任的系统 PowerShell');
  // Base64 consists of letters, digits, "+", "/" and "=", so no path can end the quoted string:
  // "C:\a" becomes "QzpcYQ==". The assignment has to come first, because the last line of the
  // fixed text reads $data.
  const script = `$data = '${Buffer.from(path).toString('base64')}'\n${SCRIPT}`;
  // PowerShell expects an encoded command as base64 of UTF-16LE. This also spares the quotes and
  // line breaks of the script any escaping on the command line. Each character of the script takes
  // about 2.7 characters there, and Windows allows 32767 for the whole line, so the C# source
  // can't grow freely.
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  // No profile script runs and no prompt can wait for an answer. The shell's COM objects expect a
  // single-threaded apartment, hence "-STA". "-EncodedCommand" must stay last, since it takes the
  // argument after it.
  const options = ['-NoLogo', '-NoProfile', '-NonInteractive', '-STA', '-EncodedCommand'];
  // The output isn't needed. Success or failure is known from whether this call rejects.
  await run(powerShell.executablePath, [...options, encoded]);
}

/**
 * If an item doesn't fit into the recycle bin, or its drive has none, Windows deletes it forever without a
 * question. Before that, it tells the program what it is about to do, and can be stopped.
 */
const SOURCE = `
using System;
using System.Runtime.InteropServices;

[ComImport, Guid("947aab5f-0a5c-4c13-b4d6-4bf7836fc9f8"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface IFileOperation {
  uint Advise(IFileOperationProgressSink sink);
  void Unadvise(uint cookie);
  void SetOperationFlags(uint flags);
  void SetProgressMessage(IntPtr message);
  void SetProgressDialog(IntPtr dialog);
  void SetProperties(IntPtr properties);
  void SetOwnerWindow(IntPtr window);
  void ApplyPropertiesToItem(IntPtr item);
  void ApplyPropertiesToItems(IntPtr items);
  void RenameItem(IntPtr item, IntPtr name, IntPtr sink);
  void RenameItems(IntPtr items, IntPtr name);
  void MoveItem(IntPtr item, IntPtr folder, IntPtr name, IntPtr sink);
  void MoveItems(IntPtr items, IntPtr folder);
  void CopyItem(IntPtr item, IntPtr folder, IntPtr name, IntPtr sink);
  void CopyItems(IntPtr items, IntPtr folder);
  void DeleteItem(IntPtr item, IFileOperationProgressSink sink);
  void DeleteItems(IntPtr items);
  void NewItem(IntPtr folder, uint attributes, IntPtr name, IntPtr template, IntPtr sink);
  void PerformOperations();
}

[ComImport, Guid("04b0f1a7-9490-44bc-96e1-4296a31252e2"), InterfaceType(ComInterfaceType.InterfaceIsIUnknown)]
public interface IFileOperationProgressSink {
  [PreserveSig] int StartOperations();
  [PreserveSig] int FinishOperations(int result);
  [PreserveSig] int PreRenameItem(uint flags, IntPtr item, IntPtr name);
  [PreserveSig] int PostRenameItem(uint flags, IntPtr item, IntPtr name, int result, IntPtr created);
  [PreserveSig] int PreMoveItem(uint flags, IntPtr item, IntPtr folder, IntPtr name);
  [PreserveSig] int PostMoveItem(uint flags, IntPtr item, IntPtr folder, IntPtr name, int result, IntPtr created);
  [PreserveSig] int PreCopyItem(uint flags, IntPtr item, IntPtr folder, IntPtr name);
  [PreserveSig] int PostCopyItem(uint flags, IntPtr item, IntPtr folder, IntPtr name, int result, IntPtr created);
  [PreserveSig] int PreDeleteItem(uint flags, IntPtr item);
  [PreserveSig] int PostDeleteItem(uint flags, IntPtr item, int result, IntPtr created);
  [PreserveSig] int PreNewItem(uint flags, IntPtr folder, IntPtr name);
  [PreserveSig] int PostNewItem(uint flags, IntPtr folder, IntPtr name, IntPtr template, uint attributes, int result, IntPtr created);
  [PreserveSig] int UpdateProgress(uint total, uint done);
  [PreserveSig] int ResetTimer();
  [PreserveSig] int PauseTimer();
  [PreserveSig] int ResumeTimer();
}

[ComVisible(true)]
public class RecycleOrFail : IFileOperationProgressSink {
  const uint ToRecycleBin = 0x80;
  const int Abort = unchecked((int)0x80004004);
  public bool Recycled;

  public int PreDeleteItem(uint flags, IntPtr item) { return (flags & ToRecycleBin) != 0 ? 0 : Abort; }
  public int PostDeleteItem(uint flags, IntPtr item, int result, IntPtr created) {
    Recycled = result >= 0 && created != IntPtr.Zero;
    return 0;
  }

  public int StartOperations() { return 0; }
  public int FinishOperations(int result) { return 0; }
  public int PreRenameItem(uint flags, IntPtr item, IntPtr name) { return 0; }
  public int PostRenameItem(uint flags, IntPtr item, IntPtr name, int result, IntPtr created) { return 0; }
  public int PreMoveItem(uint flags, IntPtr item, IntPtr folder, IntPtr name) { return 0; }
  public int PostMoveItem(uint flags, IntPtr item, IntPtr folder, IntPtr name, int result, IntPtr created) { return 0; }
  public int PreCopyItem(uint flags, IntPtr item, IntPtr folder, IntPtr name) { return 0; }
  public int PostCopyItem(uint flags, IntPtr item, IntPtr folder, IntPtr name, int result, IntPtr created) { return 0; }
  public int PreNewItem(uint flags, IntPtr folder, IntPtr name) { return 0; }
  public int PostNewItem(uint flags, IntPtr folder, IntPtr name, IntPtr template, uint attributes, int result, IntPtr created) { return 0; }
  public int UpdateProgress(uint total, uint done) { return 0; }
  public int ResetTimer() { return 0; }
  public int PauseTimer() { return 0; }
  public int ResumeTimer() { return 0; }
}

public static class RecycleBin {
  [DllImport("shell32.dll", CharSet = CharSet.Unicode, PreserveSig = false)]
  static extern void SHCreateItemFromParsingName(string path, IntPtr context, ref Guid kind, out IntPtr item);

  // The operation can be undone, uses the recycle bin, asks nothing, and stops at the first failure.
  const uint Flags = 0x40 | 0x80000 | 0x10 | 0x4 | 0x400 | 0x100000;

  public static void Take(string path) {
    var kind = new Guid("43826d1e-e718-42ee-bc55-a1e261c37bfe");
    IntPtr item;
    SHCreateItemFromParsingName(path, IntPtr.Zero, ref kind, out item);
    try {
      var type = Type.GetTypeFromCLSID(new Guid("3ad05575-8857-4850-9277-11b85bdb8e09"));
      var operation = (IFileOperation)Activator.CreateInstance(type);
      var sink = new RecycleOrFail();
      operation.SetOperationFlags(Flags);
      operation.DeleteItem(item, sink);
      operation.PerformOperations();
      if (!sink.Recycled) throw new InvalidOperationException("The item was not recycled.");
    } finally {
      Marshal.Release(item);
    }
  }
}`;

/**
 * "Stop" turns every error into the end of the script, so Take isn't reached if the compilation
 * fails. The C# source stands in a literal here-string, in which PowerShell replaces nothing, and
 * whose closing mark must be at the start of its line. The last line undoes the encoding of the
 * path, with UTF-8 on both sides. When the source is changed, the methods of its two COM
 * interfaces must keep their order, even those that aren't called, because COM finds a method by
 * its position. SOURCE has to be defined above, since this text is built when the module loads.
 */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -TypeDefinition @'
${SOURCE}
'@
[RecycleBin]::Take([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($data)))`;
