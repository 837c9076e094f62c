import { expect, test } from 'vitest';
import { createBuiltinAgentTools } from './catalogue';

test('every tool keeps the rules on which the run relies', () => {
  for (const tool of createBuiltinAgentTools().descriptions()) {
    // What runs beside other calls changes nothing.
    if (tool.parallelSafe) expect([tool.name, tool.risk]).toEqual([tool.name, 'read']);
    // Without one, any resource would do.
    if (tool.targetKinds) expect([tool.name, tool.requiredCapabilities]).not.toEqual([tool.name, []]);
    // Otherwise nobody could approve it.
    if (tool.risk === 'destructive')
      expect([tool.name, tool.allowedGrantScopes]).toEqual([tool.name, ['once']]);
    expect(tool.parameters).toMatchObject({ type: 'object', additionalProperties: false });
  }
});
