/** Files that are programs, or say what is run, by their names alone. */

/** What web servers run whenever somebody visits it, or a page that includes it. */
const PAGE_CODE =
  /(\.(php\d?|phtml|phar|inc|module|aspx?|ashx|asmx|ascx|cshtml|jspx?|jspf|cfml?|cfc|f?cgi|shtml?)|\/web\.config)$/i;

export const isPageCode = (path: string): boolean => PAGE_CODE.test(path);

const SOURCE_CODE = /\.(sh|bash|zsh|ksh|fish|csh|command|ps1|bat|cmd|py|pl|pm|rb|erb|lua|tcl|awk|ejs)$/i;
const SCRIPT_OF_PAGE = /\.([cm]?js|ts)$/i;
const FOR_BROWSERS =
  /\/(public(_html)?|static|assets|dist|build|html|htdocs|httpdocs|wwwroot|webroot|js|themes|plugins)\/|\.min\.js$/i;

/** By them a project says what is run to build, start or serve it. */
const PROJECT_FILES =
  /\/((package|composer|deno)\.jsonc?|(gnu)?makefile|cmakelists\.txt|justfile|taskfile\.ya?ml|(docker|container)file|(docker-)?compose[^/]*\.ya?ml|procfile|rakefile|gemfile|vagrantfile|jenkinsfile|pom\.xml|build\.(gradle(\.kts)?|xml)|pyproject\.toml|setup\.cfg|tox\.ini|cargo\.toml|ecosystem[^/]*\.json|[^/]*\.(mk|make|dockerfile|gemspec|service|timer|socket|path|desktop))$/i;

const LOGS_AND_SETTINGS = /\.(log|txt|md|conf|cnf|cfg|ini|json|ya?ml|toml|xml|html?|css|csv)(\.\d+)?$/i;

/** Nobody runs a log or settings; whatever may be executed can have any other name. */
export const mayBeRun = (path: string): boolean => isSourceCode(path) || !LOGS_AND_SETTINGS.test(path);

/** Programs that do without them run them once they are there. */
const LOOKED_FOR =
  /\/(gnumakefile|(docker-)?compose\.override\.ya?ml|(sitecustomize|usercustomize|conftest|gunicorn\.conf)\.py|[^/]*\.pth)$/i;

export const isLookedFor = (path: string): boolean => LOOKED_FOR.test(path);

/** Also what a service consists of. The same language is harmless where it is for browsers. */
export const isSourceCode = (path: string, isOnSite = false): boolean =>
  SOURCE_CODE.test(path) ||
  (!isOnSite && (PROJECT_FILES.test(path) || (SCRIPT_OF_PAGE.test(path) && !FOR_BROWSERS.test(path))));

const FOR_READERS = /\.([cm]?[jt]sx?|vue|html?|css|svg|md|txt|csv)$/i;

/** No program is set by what is one itself, or is there for people and their browsers. In `/etc` some read all that they find. */
export const mayBeSettings = (path: string): boolean =>
  path.includes('/etc/') || !(isSourceCode(path) || FOR_READERS.test(path));

const STARTED_BY_CLICK =
  /\.(sh|bash|zsh|fish|command|ps1|bat|cmd|desktop|url|webloc|terminal|vbs|wsf|hta|reg)$/i;

/** Of a desktop, by a click or by their names. */
export const isStartedByClick = (path: string): boolean => STARTED_BY_CLICK.test(path);
