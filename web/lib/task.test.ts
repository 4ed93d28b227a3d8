import { expect, test } from 'vitest'
import { Task } from './task.ts'

/** Runs a task with three steps, each of which ends when the test resolves it. */
function threeSteps() {
  const task = new Task()
  const steps = [0, 1, 2].map(() => Promise.withResolvers<void>())
  const started: number[] = []
  const result = task.run(async (signal, setProgress) => {
    for (const [index, { promise }] of steps.entries()) {
      if (signal.aborted) return
      started.push(index)
      await promise
      setProgress({ done: index + 1, total: steps.length })
    }
  }, 'It failed.')
  return { task, steps, started, result }
}

test('pausing completes the current step and starts no further one', async () => {
  const { task, steps, started, result } = threeSteps()
  expect(await task.run(async () => started.push(9), '')).toBe(false)
  steps[0]!.resolve()
  await expect.poll(() => task.state.progress).toEqual({ done: 1, total: 3 })
  task.pause()
  expect(task.state).toMatchObject({ busy: true, pausing: true })
  steps[1]!.resolve()
  expect(await result).toBe(true)
  expect(task.state).toMatchObject({ busy: false, pausing: false, error: '' })
  expect(started).toEqual([0, 1])
})

test('a canceled task no longer changes the state, not even while another one runs', async () => {
  const { task, steps, result } = threeSteps()
  task.cancel()
  expect(task.state.busy).toBe(false)
  const next = Promise.withResolvers<void>()
  const second = task.run(() => next.promise, 'It failed.', 'second')
  steps[0]!.reject(new Error('Late.'))
  expect(await result).toBe(false)
  expect(task.state).toMatchObject({ busy: true, target: 'second', progress: undefined, error: '' })
  next.reject(new Error(''))
  expect(await second).toBe(false)
  expect(task.state).toMatchObject({ busy: false, target: 'second', error: 'It failed.' })
})
