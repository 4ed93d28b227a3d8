import { useEffect, useState, useSyncExternalStore } from 'react'
import { ComposerDialog } from './ComposerDialog.tsx'
import { Composer } from './composer.ts'
import { warnOfWaitingDrafts } from './in-tab-drafts.ts'
import { keepOpened } from './opening.ts'
import { keepSaved } from './saving.ts'
import { ComposerContext } from './use-composer.ts'
import type { Writing } from './writing.ts'
import './composer.css'

/** Writes mail in a signed-in mailbox. */
export function LiveComposer({ writing }: { writing: Writing }) {
  const [composer] = useState(() => new Composer(writing))
  const open = useSyncExternalStore(composer.subscribe, () => composer.state.open)
  useEffect(() => startComposer(composer), [composer])
  return <ComposerContext value={composer}>{open && <ComposerDialog />}</ComposerContext>
}

function startComposer(composer: Composer): () => void {
  window.addEventListener('beforeunload', warnOfWaitingDrafts)
  const stopSaving = keepSaved(composer)
  const stopFollowing = keepOpened(composer)
  return () => {
    stopFollowing()
    composer.end()
    stopSaving()
  }
}
