import { useEffect, useState } from 'react'
import { Task, type TaskState } from '../lib/task.ts'
import { useStore } from '../lib/use-store.ts'

export type TaskInPage = TaskState & Pick<Task, 'run' | 'pause' | 'cancel' | 'setError'>

/** A task of this component, which ends with it. */
export function useTask(): TaskInPage {
  const [task] = useState(() => new Task())
  const state = useStore(task, (now) => now)
  useEffect(() => task.cancel, [task])
  const { run, pause, cancel, setError } = task
  return { ...state, run, pause, cancel, setError }
}
