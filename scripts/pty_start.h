// Compiled into the pseudo-terminal library on Linux, in place of its own way to start a program.
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <poll.h>
#include <pty.h>
#include <string>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utmp.h>
#include <vector>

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

/** A program on its way to its terminal. */
struct PtyStart {
  std::vector<std::string> arguments, environment;
  std::string directory;
  rlimit open_files;
  int slave;
  /** Takes the program's id, and then the error with which it didn't start, or 0. */
  int report;
};

static std::vector<char *> pointers(const std::vector<std::string> &texts) {
  std::vector<char *> all;
  for (const std::string &text : texts) all.push_back(const_cast<char *>(text.c_str()));
  all.push_back(nullptr);
  return all;
}

/** `vfork` lends the child our memory until it is another program: a copy took 40 ms, in which all stood still. */
static void run_pty_start(std::unique_ptr<PtyStart> start) {
  const std::vector<char *> argv = pointers(start->arguments);
  const std::vector<char *> env = pointers(start->environment);
  // None of our signal handlers may run in the child while it uses our memory.
  sigset_t all;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, nullptr);
  volatile int error = 0;
  pid_t child = vfork();
  if (child == 0) {
    const pid_t self = getpid();
    if (write(start->report, &self, sizeof self) == -1) _exit(1);
    struct sigaction standard = {};
    for (int number = 1; number < NSIG; number++) sigaction(number, &standard, nullptr);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    setrlimit(RLIMIT_NOFILE, &start->open_files);
    if (login_tty(start->slave) == 0 && chdir(start->directory.c_str()) == 0)
      execve(argv[0], argv.data(), env.data());
    error = errno;
    _exit(1);
  }
  int outcome = child == -1 ? errno : error;
  const bool told = child != -1 || write(start->report, &child, sizeof child) != -1;
  // Nobody may listen any more: then the program's exit says it.
  if (told && write(start->report, &outcome, sizeof outcome) == -1) outcome = 0;
  close(start->slave);
  close(start->report);
}

/** A start that takes longer, as from a share that has stopped answering, goes on by itself. */
static const int PTY_START_PATIENCE_MS = 100;

/** Starts a program as the leader of a session on a new terminal; gives 0 or the error. */
static int pty_start(char **argv, char **env, const char *directory, const termios *modes,
                     const winsize *size, int *master, pid_t *pid) {
  int slave, report[2];
  if (openpty(master, &slave, nullptr, modes, size) == -1) return errno;
  // Else every later child holds this terminal: a program in one tab could type into another, and shells
  // would outlive a killed main process.
  fcntl(*master, F_SETFD, FD_CLOEXEC);
  fcntl(slave, F_SETFD, FD_CLOEXEC);
  int error = pipe2(report, O_CLOEXEC) == -1 ? errno : 0;
  if (error == 0) {
    std::unique_ptr<PtyStart> start(new PtyStart{{}, {}, directory, usual_open_files(), slave, report[1]});
    for (char **one = argv; *one; one++) start->arguments.push_back(*one);
    for (char **one = env; *one; one++) start->environment.push_back(*one);
    std::thread(run_pty_start, std::move(start)).detach();
    pollfd outcome = {report[0], POLLIN, 0};
    if (read(report[0], pid, sizeof *pid) != sizeof *pid) error = EIO;
    else if (poll(&outcome, 1, PTY_START_PATIENCE_MS) == 1 && read(report[0], &error, sizeof error) == -1) error = errno;
    close(report[0]);
    if (error != 0 && *pid > 0) waitpid(*pid, nullptr, 0);
  } else close(slave);
  if (error != 0) close(*master);
  return error;
}
