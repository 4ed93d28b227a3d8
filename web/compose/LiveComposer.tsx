import { useContext, useEffect, useState, useSyncExternalStore } from 'react'
import { MailControllerContext } from '../mail/use-mail.ts'
import { useWorkspace } from '../workspace/use-workspace.ts'
import { ComposerDialog } from './ComposerDialog.tsx'
import { Composer } from './composer.ts'
import { warnOfWaitingDrafts } from './in-tab-drafts.ts'
import { keepOpened } from './opening.ts'
import { keepSaved } from './saving.ts'
import { ComposerContext } from './use-composer.ts'
import './composer.css'

/** Writes mail in a signed-in mailbox. It opens and closes with the mail store. */
export function LiveComposer() {
  const workspace = useWorkspace()
  const store = useContext(MailControllerContext)!
  const [composer] = useState(() => new Composer(store, workspace))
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
