import { type ReactNode, useState } from 'react'
import { ApiError } from '../../api/request.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Confirmation } from '../../ui/Confirmation.tsx'
import type { ReviewedRun } from '../../ui/use-reviewed-run.ts'
import { useFilesSource } from '../use-files.ts'
import type { UploadRow } from './upload-run.ts'

interface Discarding {
  ask(row: UploadRow): void
  /** Stands below the list while it is asked. */
  question: ReactNode
  /** The list is about to change: until then nothing else is done with it. */
  busy: boolean
}

/** Gives up an upload of which the server has something, once the user agrees. */
export function useDiscard(
  accountId: string,
  run: Pick<ReviewedRun<UploadRow>, 'busy' | 'setError'>,
  onDiscarded: (row: UploadRow) => void,
): Discarding {
  const source = useFilesSource()
  const [asked, setAsked] = useState<UploadRow>()
  const [busy, setBusy] = useState(false)
  const discard = async (row: UploadRow) => {
    setAsked(undefined)
    run.setError('')
    setBusy(true)
    try {
      await source.stages?.discard(accountId, row.id).catch((error: unknown) => {
        if (!(error instanceof ApiError) || error.code !== 'FILE_STAGE_EXPIRED') throw error
      })
      onDiscarded(row)
    } catch (error) {
      run.setError(errorMessage(error, 'This upload could not be discarded.'))
    } finally {
      setBusy(false)
    }
  }
  const question = asked && !run.busy && (
    <Confirmation
      label="Discard upload"
      question="Remove this upload from recovery? Files already saved remain in your library."
    >
      <button type="button" onClick={() => setAsked(undefined)}>
        Keep upload
      </button>
      <button type="button" className="danger" disabled={busy} onClick={() => discard(asked)}>
        Confirm discard
      </button>
    </Confirmation>
  )
  return { ask: setAsked, question, busy }
}
