import { type ReactNode, useState } from 'react'
import { ApiError } from '../../api/request.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { Confirmation } from '../../ui/Confirmation.tsx'
import type { ReviewedRun } from '../../ui/use-reviewed-run.ts'
import { useFilesSource } from '../use-files.ts'
import type { UploadRow } from './upload-files.ts'

interface DiscardUpload {
  ask(row: UploadRow): void
  /** Shown below the list until the user has answered. */
  question: ReactNode
  /** While this is true, the list is about to change, and no other action may start. */
  busy: boolean
}

/** Discards a stored upload after asking the user. */
export function useDiscardUpload(
  accountId: string,
  run: Pick<ReviewedRun<UploadRow>, 'busy' | 'setError'>,
  onDiscarded: (row: UploadRow) => void,
): DiscardUpload {
  const source = useFilesSource()
  const [candidate, setCandidate] = useState<UploadRow>()
  const [busy, setBusy] = useState(false)
  const discard = async (row: UploadRow) => {
    setCandidate(undefined)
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
  const question = candidate && !run.busy && (
    <Confirmation
      label="Discard upload"
      question="Remove this upload from recovery? Files already saved remain in your library."
    >
      <button type="button" onClick={() => setCandidate(undefined)}>
        Keep upload
      </button>
      <button type="button" className="danger" disabled={busy} onClick={() => discard(candidate)}>
        Confirm discard
      </button>
    </Confirmation>
  )
  return { ask: setCandidate, question, busy }
}
