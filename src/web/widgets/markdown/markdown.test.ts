/*
 * Checks that splitting Markdown step by step, each time from the previous result, gives the same
 * blocks as splitting it at once, and that finished blocks stay the same objects.
 */
import { expect, test } from 'vitest';
import { type Markdown, splitMarkdown } from './markdown';

const ANSWER = `Looked at **web** and
found this:

1. nginx runs
   \`\`\`bash
   systemctl status nginx

   # 1. not a list
   \`\`\`

   It has been up for a day.
2. A table:

   | a | b |
   | - | - |
   | 1 | 2 |

> a quote
lazily goes on

    indented code

Heading
===

<div>
a tag

</div>
- one
- two


- three

\`\`\`diff
- old

+ new
\`\`\`
* * *
| a | b |
| - | - |
| 1 | 2 |
The end\r
with a line.
`;
/**
 * Once a definition such as `[1]:` is complete, it changes links in earlier blocks, so the whole
 * text has to be split again.
 */
const LINKED = `See [the notes][1] and [more].\n\n- one\n\n[1]: https://example.com/notes\n[more]: /more "More"\n\nThe end of [it][1].`;

test('a text that grows ends up in the same blocks as one that is there at once', () => {
  for (const text of [ANSWER, LINKED, ANSWER.replaceAll('\n\n', '\n')]) {
    let grown: Markdown | undefined;
    for (let length = 1; length <= text.length; length++) {
      // Each result is the start for the next prefix, so a wrong block would be carried along.
      grown = splitMarkdown(text.slice(0, length), grown);
      expect(grown, text.slice(0, length)).toEqual(splitMarkdown(text.slice(0, length)));
    }
  }
});

test('of a text that grows only the last block changes', () => {
  const before = splitMarkdown('one\n\ntwo\n\nthr');
  const after = splitMarkdown('one\n\ntwo\n\nthree', before);
  // Compares with `===`, since an equal copy would not show that the block was kept.
  expect(after.blocks.slice(0, -1).every((block, at) => block === before.blocks[at])).toBe(true);
  expect(after.blocks.at(-1)).toMatchObject({ raw: 'three' });
});
