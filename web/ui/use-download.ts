import { useState } from 'react'
import { type Download, startDownload } from '../lib/start-download.ts'
import { type TaskHandle, useTask } from './use-task.ts'

type DownloadState = Pick<TaskHandle, 'busy' | 'target' | 'error' | 'cancel'> & {
  /** The targets whose files the browser has been given. */
  started: readonly string[]
  /** Asks the server for the file and gives its address to the browser. Tells whether it came to that. */
  start(prepare: (signal: AbortSignal) => Promise<Download>, target?: string): Promise<boolean>
}

/** Files that the server prepares before the browser can fetch them, one at a time. */
export function useDownload(otherwise: string): DownloadState {
  const { busy, target, error, run, cancel } = useTask()
  const [started, setStarted] = useState<readonly string[]>([])
  const start = (prepare: (signal: AbortSignal) => Promise<Download>, target = '') =>
    run(
      async (signal) => {
        const download = await prepare(signal)
        signal.throwIfAborted()
        startDownload(download)
        setStarted((before) => [...before, target])
      },
      otherwise,
      target,
    )
  return { busy, target, error, started, start, cancel }
}
