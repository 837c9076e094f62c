import type { Client, ClientChannel } from 'ssh2';

/** Longer than any answer that is asked for; a login whose only command prints without end is none. */
const MAX_ANSWER_CHARS = 100_000;

/**
 * What a command on a server prints, beside a shell on the same connection. Completes once the server has closed the
 * channel, since some allow only one at a time. The limit counts until the command has begun, and anew from then on: of
 * a far server most of it is the way.
 */
export function askServer(client: Client, command: string, limitMs: number, input = ''): Promise<string> {
  return new Promise((resolve, reject) => {
    let isLate = false;
    let opened: ClientChannel | undefined;
    const limit = setTimeout(() => {
      isLate = true;
      opened?.close();
      reject(new Error('No answer in time'));
    }, limitMs).unref();
    client.exec(command, (error, channel) => {
      if (isLate) return channel?.close();
      if (error) {
        clearTimeout(limit);
        return reject(error);
      }
      opened = channel;
      limit.refresh();
      let answer = '';
      channel.on('data', (block: Buffer) => {
        if (answer.length < MAX_ANSWER_CHARS) answer += block;
      });
      channel.stderr.resume();
      // The close that follows tells all that there is to know.
      channel.on('error', () => {});
      // Only a command that has come to its end has said everything.
      channel.on('close', (exitCode?: number | null) => {
        clearTimeout(limit);
        if (typeof exitCode === 'number') resolve(answer);
        else reject(new Error('The line was lost'));
      });
      // Where a login gets a menu in place of a command, that ends it.
      channel.end(input);
    });
  });
}
