import { useEffect, useState } from 'react'
import { Task, type TaskState } from '../lib/task.ts'
import { useStore } from '../lib/use-store.ts'

export type TaskHandle = TaskState & Pick<Task, 'run' | 'pause' | 'cancel' | 'setError'>

/** A task of this component, which ends with it. What failed before it was there can be told as its first error. */
export function useTask(error?: string): TaskHandle {
  const [task] = useState(() => new Task(error))
  const state = useStore(task, (now) => now)
  useEffect(() => task.cancel, [task])
  const { run, pause, cancel, setError } = task
  return { ...state, run, pause, cancel, setError }
}

/** The same for a part of the page on which others wait: it tells when work begins and ends. */
export function useAwaitedTask(onBusy: (busy: boolean) => void): TaskHandle {
  const task = useTask()
  const run: TaskHandle['run'] = (work, ...words) =>
    task.run(
      async (...steps) => {
        onBusy(true)
        try {
          await work(...steps)
        } finally {
          onBusy(false)
        }
      },
      ...words,
    )
  return { ...task, run }
}
