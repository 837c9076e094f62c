/** Files that are programs, or say what is run, by their names alone. */

/** Files that a web server runs whenever somebody visits them, or a page that includes them. */
const PAGE_CODE =
  /(\.(php\d?|phtml|phar|inc|module|aspx?|ashx|asmx|ascx|cshtml|jspx?|jspf|cfml?|cfc|f?cgi|shtml?)|\/web\.config)$/i;

export const isPageCode = (path: string): boolean => PAGE_CODE.test(path);

const SOURCE_CODE = /\.(sh|bash|zsh|ksh|fish|csh|command|ps1|bat|cmd|py|pl|pm|rb|erb|lua|tcl|awk|ejs)$/i;
const SCRIPT_OF_PAGE = /\.([cm]?js|ts)$/i;
const FOR_BROWSERS =
  /\/(public(_html)?|static|assets|dist|build|html|htdocs|httpdocs|wwwroot|webroot|js|themes|plugins)\/|\.min\.js$/i;

/** Files in which a project says what is run to build, start or serve it. */
const PROJECT_FILES =
  /\/((package|composer|deno)\.jsonc?|(gnu)?makefile|cmakelists\.txt|justfile|taskfile\.ya?ml|(docker|container)file|(docker-)?compose[^/]*\.ya?ml|procfile|rakefile|gemfile|vagrantfile|jenkinsfile|pom\.xml|build\.(gradle(\.kts)?|xml)|pyproject\.toml|setup\.cfg|tox\.ini|cargo\.toml|ecosystem[^/]*\.json|[^/]*\.(mk|make|dockerfile|gemspec|service|timer|socket|path|desktop))$/i;

/** Whether a file is source code that a person or a service runs. Scripts for browsers are harmless. */
export const isSourceCode = (path: string, isOnSite = false): boolean =>
  SOURCE_CODE.test(path) ||
  (!isOnSite && (PROJECT_FILES.test(path) || (SCRIPT_OF_PAGE.test(path) && !FOR_BROWSERS.test(path))));

const FOR_READERS = /\.([cm]?[jt]sx?|vue|html?|css|svg|md|txt|csv)$/i;

/**
 * Whether a file may hold the settings of a program. Source code and texts for readers don't, except in
 * `/etc`, where some programs read all that they find.
 */
export const mayBeSettings = (path: string): boolean =>
  path.includes('/etc/') || !(isSourceCode(path) || FOR_READERS.test(path));

const STARTED_BY_CLICK =
  /\.(sh|bash|zsh|fish|command|ps1|bat|cmd|desktop|url|webloc|terminal|vbs|wsf|hta|reg)$/i;

/** Whether a desktop starts the file with a click or by its name. */
export const isStartedByClick = (path: string): boolean => STARTED_BY_CLICK.test(path);
