import { useEffect, useState } from 'react'
import { Task, type TaskState } from '../lib/task.ts'
import { useStore } from '../lib/use-store.ts'

export type TaskHandle = TaskState & Pick<Task, 'run' | 'pause' | 'cancel' | 'setError'>

/**
 * Creates a task that is canceled when the component is unmounted. `error` is shown first, for example a failure from
 * before.
 */
export function useTask(error?: string): TaskHandle {
  const [task] = useState(() => new Task(error))
  const state = useStore(task, (state) => state)
  useEffect(() => task.cancel, [task])
  const { run, pause, cancel, setError } = task
  return { ...state, run, pause, cancel, setError }
}

/** Does the same, and reports to the parent component when work starts and ends. */
export function useAwaitedTask(onBusy: (busy: boolean) => void): TaskHandle {
  const task = useTask()
  const run: TaskHandle['run'] = (work, ...options) =>
    task.run(
      async (...steps) => {
        onBusy(true)
        try {
          await work(...steps)
        } finally {
          onBusy(false)
        }
      },
      ...options,
    )
  return { ...task, run }
}
