/** Reads one page, which can take a second, and ends. */
import { parentPort, workerData } from 'node:worker_threads';
import { type CheerioAPI, loadBuffer } from 'cheerio';
import type { PageContent, PageWork, SearchHit } from './page_reader';

const MAX_TEXT_LENGTH = 500_000;
const MAX_TITLE_LENGTH = 500;
const MAX_HIT_TITLE_LENGTH = 300;
const MAX_SNIPPET_LENGTH = 800;

/** Elements that hold nothing for readers. */
const UNREADABLE = ['script', 'style', 'noscript', 'iframe', 'form', 'svg', 'canvas', 'template'];
const LINES = [
  'br',
  'dd',
  'div',
  'dt',
  'h1',
  'h2',
  'h3',
  'h4',
  'h5',
  'h6',
  'li',
  'p',
  'pre',
  'section',
  'tr',
];
const CELLS = ['td', 'th'];

const { page, isSearch }: PageWork = workerData;
parentPort?.postMessage(isSearch ? readHits(parse()) : readContent());

/** Looks for the encoding in the page, too: many a page says only there that it isn't written in UTF-8. */
function parse(): CheerioAPI {
  const named = page.charset && { transportLayerEncodingLabel: page.charset };
  return loadBuffer(Buffer.from(page.body), { encoding: { defaultEncoding: 'utf-8', ...named } });
}

function readContent(): PageContent {
  if (!page.contentType.includes('html')) {
    return { title: '', text: cleanText(new TextDecoder().decode(page.body), MAX_TEXT_LENGTH) };
  }
  const $ = parse();
  const title = cleanText($('title').first().text(), MAX_TITLE_LENGTH);
  const root = ['article', 'main', 'body'].map((name) => $(name)[0]).find(Boolean);
  return { title, text: cleanText(root ? textIn(root) : '', MAX_TEXT_LENGTH) };
}

/** The text of an element. Lines and cells are kept apart, so that their words don't run into each other. */
function textIn(node: ReturnType<CheerioAPI>[number]): string {
  if (node.type === 'text') return node.data;
  if (!('children' in node)) return '';
  const name = 'name' in node ? node.name : '';
  if (UNREADABLE.includes(name)) return '';
  const text = node.children.map(textIn).join('');
  if (CELLS.includes(name)) return `${text} `;
  return LINES.includes(name) ? `${text}\n` : text;
}

function readHits($: CheerioAPI): SearchHit[] {
  return $('li.b_algo')
    .toArray()
    .map((item) => {
      const link = $(item).find('h2 a').first();
      return {
        title: cleanText(link.text(), MAX_HIT_TITLE_LENGTH),
        link: link.attr('href') ?? '',
        snippet: cleanText($(item).find('.b_caption p').first().text(), MAX_SNIPPET_LENGTH),
      };
    });
}

function cleanText(text: string, length: number): string {
  return text
    .replaceAll('\u00a0', ' ')
    .replace(/[ \t]+/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
    .slice(0, length);
}
