import { expect, test } from 'vitest';
import { ServiceBase, type ServiceClass } from './base';
import { serviceFiles } from './list.generated';

test('the list names every public operation of each service', async () => {
  for (const { name, load, operations } of serviceFiles) {
    const isService = (value: unknown): value is ServiceClass =>
      typeof value === 'function' && value.prototype instanceof ServiceBase;
    const found = Object.values(await load())
      .filter(isService)
      .filter(({ exposeIpc }) => exposeIpc !== false)
      .flatMap((service) =>
        Object.entries(Object.getOwnPropertyDescriptors(service))
          .filter(([key, { value }]) => typeof value === 'function' && !key.startsWith('_'))
          .map(([key]) => `${service.name}:${key}`),
      );
    expect(operations.toSorted(), name).toEqual(found.toSorted());
  }
});
