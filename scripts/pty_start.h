// Compiled into the pseudo-terminal library on Linux, in place of its own way to start a program.
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <pty.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utmp.h>

/**
 * How many files the program may have open: as many as the person's other programs, not the many that Node
 * takes for itself. Some programs close each that could be open, before every program that they start.
 */
static rlimit usual_open_files() {
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const char *usual = getenv("KV_OPEN_FILES");
  rlim_t count = usual ? strtoul(usual, nullptr, 10) : 0;
  if (count > 0 && count < files.rlim_cur) files.rlim_cur = count;
  return files;
}

/**
 * Starts a program as the leader of a session on a new terminal; gives 0 or the error. `vfork` lends the
 * child our memory until it is another program: a copy of it took 40 ms, in which nothing else went on.
 */
static int pty_start(char **argv, char **env, const char *directory, const termios *modes,
                     const winsize *size, int *master, pid_t *pid) {
  int slave;
  if (openpty(master, &slave, nullptr, modes, size) == -1) return errno;
  // Else every later child holds this terminal: a program in one tab could type into another, and shells
  // would outlive a killed main process.
  fcntl(*master, F_SETFD, FD_CLOEXEC);

  const rlimit open_files = usual_open_files();
  // None of our signal handlers may run in the child while it uses our memory.
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  volatile int error = 0;
  pid_t child = vfork();
  if (child == 0) {
    struct sigaction standard = {};
    for (int number = 1; number < NSIG; number++) sigaction(number, &standard, nullptr);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    setrlimit(RLIMIT_NOFILE, &open_files);
    if (login_tty(slave) == 0 && chdir(directory) == 0) execve(argv[0], argv, env);
    error = errno;
    _exit(1);
  }
  if (child == -1) error = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  close(slave);
  if (error != 0) {
    close(*master);
    if (child > 0) waitpid(child, nullptr, 0);
  }
  *pid = child;
  return error;
}
