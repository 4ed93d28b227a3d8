import { useEffect, useState, useSyncExternalStore } from 'react'
import { useStore } from '../lib/use-store.ts'
import { ComposerDialog } from './ComposerDialog.tsx'
import { Composer } from './composer.ts'
import { warnOfWaitingDrafts } from './in-tab-drafts.ts'
import { keepOpened } from './opening.ts'
import { SendingBar } from './SendingBar.tsx'
import { keepSaved } from './saving.ts'
import { ComposerContext } from './use-composer.ts'
import type { Writing } from './writing.ts'
import './composer.css'

/** Writes mail in a signed-in mailbox. */
export function LiveComposer({ writing }: { writing: Writing }) {
  const [composer] = useState(() => new Composer(writing))
  const open = useSyncExternalStore(composer.subscribe, () => composer.state.open)
  const aside = useStore(writing, (state) => state.aside)
  useEffect(() => startComposer(composer), [composer])
  return <ComposerContext value={composer}>{open && (aside ? <SendingBar /> : <ComposerDialog />)}</ComposerContext>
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
