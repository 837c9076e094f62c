import { say } from '../../common/say';

/**
 * A page with a button to retry, for when the program's page can't be shown. It is complete in its address,
 * so nothing of it can fail to load.
 */
export function retryPage(address: string): string {
  return `data:text/html;charset=utf-8,${encodeURIComponent(html(address))}`;
}

const html = (address: string) => `<!doctype html>
<html>
<meta name="color-scheme" content="light dark">
<title>${say('PROGRAM_NAME')}</title>
<style>
  :root { font: 14px system-ui, sans-serif; background: light-dark(#f9f9f9, #141419); color: light-dark(#252525, #cdcdcd) }
  body { display: grid; place-content: center; justify-items: center; gap: 16px; height: 100vh; margin: 0 }
  p { margin: 0 }
  a { padding: 8px 16px; border-radius: 6px; background: #6a65ca; color: #fff; text-decoration: none }
</style>
<p>${say('PAGE_STOPPED')}</p>
<a href="${address}" autofocus>${say('TRY_AGAIN')}</a>`;
