/*
 * Runs a runtime from creation to its end on the real bus, lifecycle host and atom registry,
 * without mocks. The cases cover refused ids, the events around a normal teardown, and a teardown
 * whose hook throws.
 */
import { expect, it } from 'vitest';
import { type BeforeDestroyInfo, createRuntime, type RuntimeDestroyError } from './runtime';

it.each([
  ['   ', 'createRuntime: runtimeId must be non-empty after trim'],
  [5 as unknown as string, 'createRuntime: runtimeId must be a string'],
])('refuses the id %j', (runtimeId, message) => expect(() => createRuntime({ runtimeId })).toThrow(message));

it('announces itself first, and its end last', async () => {
  const runtime = createRuntime({ runtimeId: ' x ' });
  runtime.atoms.create('a', 1);
  expect(runtime.bus.history()).toMatchObject([
    { name: 'runtime:container:created', sequence: 0, payload: { runtimeId: 'x' } },
  ]);
  // The creation event went out inside createRuntime, before anyone could subscribe, so it shows
  // in the history but not in this list.
  const heard: string[] = [];
  runtime.bus.onAny(({ name }) => heard.push(name));
  const ending = runtime.destroy();
  // A second call made while the first still runs must return the identical promise and start no
  // second teardown.
  expect(runtime.destroy()).toBe(ending);
  await ending;
  expect(heard).toEqual(['lifecycle:destroy:enter', 'lifecycle:destroy:exit', 'runtime:container:destroyed']);
  expect(runtime.destroyed).toBe(true);
});

it('tears down everything although a step fails', async () => {
  let info: BeforeDestroyInfo | undefined;
  const runtime = createRuntime({
    onBeforeDestroy: (given) => {
      info = given;
      throw new Error('no');
    },
  });
  const atom = runtime.atoms.create('a', 1);
  const error = await runtime.destroy().catch((thrown: RuntimeDestroyError) => thrown);
  expect(error).toMatchObject({
    name: 'RuntimeDestroyError',
    message: 'runtime.destroy() encountered 1 step error(s) during cleanup',
    errors: [{ step: 'on-before-destroy', error: new Error('no') }],
  });
  expect(info?.atomsSnapshot).toMatchObject([{ atomId: 'a', value: 1 }]);
  // The history was copied before the first teardown step, so it holds the creation event alone.
  expect(info?.busHistory).toHaveLength(1);
  expect([runtime.destroyed, atom.disposed, runtime.lifecycle.inert]).toEqual([true, true, true]);
});
