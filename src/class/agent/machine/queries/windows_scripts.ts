/**
 * Scripts for the system's PowerShell. Nothing of a request ever becomes part of one, and none reads command
 * lines, which can hold passwords.
 */
const START = "$ErrorActionPreference = 'Stop'";

const END = '@{ items = $items } | ConvertTo-Json -Compress -Depth 4';

export const PROCESS_SCRIPT = `${START}
$fields = 'ProcessId', 'ParentProcessId', 'Name', 'WorkingSetSize'
$items = @(Get-CimInstance -ClassName Win32_Process -Property $fields | Select-Object $fields)
${END}`;

/** State 2 is a port that listens. */
export const PORT_SCRIPT = `${START}
$fields = 'LocalAddress', 'LocalPort', 'OwningProcess'
$source = @{ Namespace = 'root/StandardCimv2'; Property = $fields }
$tcp = @{ Name = 'Protocol'; Expression = { 'tcp' } }
$udp = @{ Name = 'Protocol'; Expression = { 'udp' } }
$items = @(
  Get-CimInstance @source -ClassName MSFT_NetTCPConnection -Filter 'State = 2' | Select-Object (@($tcp) + $fields)
  Get-CimInstance @source -ClassName MSFT_NetUDPEndpoint | Select-Object (@($udp) + $fields)
)
${END}`;
