@echo off
rem Starts the program on Windows; login items name this file.
setlocal
rem File work on a hanging network folder blocks its thread; four of them would stop all file work.
set "UV_THREADPOOL_SIZE=64"
set "root=%~dp0.."
rem A build, and the Node that it was made with. A newer one is tried, and sees to it that this one starts again.
set "entry=current"
if exist "%root%\dist\next" if not defined KV_NO_TRIAL set "entry=next"
set "KV_NO_TRIAL="
< "%root%\dist\%entry%" (
  set /p "node="
  set /p "build="
)
if exist "%root%\%node%" set "node=%root%\%node%"
start "" /b "%node%" "%root%\dist\%build%\main\start.cjs" %*
