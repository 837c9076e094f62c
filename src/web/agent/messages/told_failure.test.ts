/*
 * Checks that a stored error is split at its last `url: ` line, so that a service's own sentence
 * is told apart from its whole answer.
 */
import { expect, test } from 'vitest';
import { readFailure } from './told_failure';

const REFUSED = 'The request failed: HTTP 401 Unauthorized';
const SOURCE = 'url: https://api.example/v1/messages\nrequest-id: r1';

// `null` is valid JSON, so it yields no sentence, whereas the HTML page fails to parse and is
// dropped for its `<`.
test.each([
  ['{"type":"error","error":{"type":"x","message":"invalid key"}}', 'invalid key'],
  ['{"error":"no such model"}', 'no such model'],
  ['{"message":"too many\\nrequests"}', 'too many\nrequests'],
  ['Access denied', 'Access denied'],
  ['<html>\n<h1>502</h1>\n</html>', ''],
  ['null', ''],
])('of the answer %j people read %j', (body, said) => {
  const answer = `${body}\n${SOURCE}`;
  expect(readFailure(`${REFUSED}\n${answer}`)).toEqual({ reason: REFUSED, said, answer });
});

test('a failure that no service has told stands as it is', () => {
  // Without a `url: ` line, even the second line belongs to the reason.
  const error = 'The task has lost its place.\nRun it again';
  expect(readFailure(error)).toEqual({ reason: error, said: '', answer: '' });
});
