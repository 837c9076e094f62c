import type { Reporter, TestModule } from 'vitest/node';

/** Ends the run with the sum of all tests, in the one form that every reader of our output knows. */
export default class SumReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]): void {
    const states = modules
      .flatMap((module) => [...module.children.allTests()])
      .map((test) => test.result().state);
    const count = (state: string) => states.filter((one) => one === state).length;
    const unloaded = modules.filter((module) => module.errors().length > 0).length;
    // After the other reporters' own last words.
    process.on('exit', () => {
      console.log(`${count('passed')} passed, ${count('failed') + unloaded + errors.length} failed`);
    });
  }
}
