import type { Client, ClientChannel } from 'ssh2';

/**
 * Longer than any answer that is asked for. Text beyond it is dropped: some logins print without end in place
 * of the command.
 */
const MAX_ANSWER_CHARS = 100_000;

/**
 * Runs a command on a server, beside a shell on the same connection, and gives what it prints. Completes once
 * the server has closed the channel, since some allow only one at a time. The limit counts until the command
 * has begun, and anew from then on: with a far server the way takes most of the time.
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
      // The close event that follows an error ends the call.
      channel.on('error', () => {});
      // Without an exit code the command was cut off, and its answer may not be whole.
      channel.on('close', (exitCode?: number | null) => {
        clearTimeout(limit);
        if (typeof exitCode === 'number') resolve(answer);
        else reject(new Error('The line was lost'));
      });
      // The end of the input also ends a menu that some logins get in place of a command.
      channel.end(input);
    });
  });
}
