/** Comes before each script, so that PowerShell prints nothing but the script's output, as UTF-8. */
const START = `$ProgressPreference = 'SilentlyContinue'
$env:PSModulePath = Join-Path $PSHOME 'Modules'
[Console]::OutputEncoding = $OutputEncoding = New-Object System.Text.UTF8Encoding $false
`;

export function powerShellArguments(script: string): string[] {
  const encoded = Buffer.from(`${START}${script}`, 'utf16le').toString('base64');
  return ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded];
}
