import { useState } from 'react'
import { type Download, startDownload } from '../lib/start-download.ts'
import { type TaskHandle, useTask } from './use-task.ts'

type DownloadState = Pick<TaskHandle, 'busy' | 'target' | 'error' | 'cancel'> & {
  /** The targets whose downloads have started. */
  started: readonly string[]
  /** Prepares the file on the server, then starts the browser's download. Returns whether that succeeded. */
  start(prepare: (signal: AbortSignal) => Promise<Download>, target?: string): Promise<boolean>
}

/** Downloads files that the server has to prepare first, one at a time. */
export function useDownload(fallbackError: string): DownloadState {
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
      fallbackError,
      target,
    )
  return { busy, target, error, started, start, cancel }
}
