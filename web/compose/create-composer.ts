import { allowRetry, autosave, saveChanges } from './autosave.ts'
import { Composer } from './composer.ts'
import { followIntent } from './open-draft.ts'
import { sendNow } from './send-message.ts'
import { rememberWhileSending } from './unfinished-sending.ts'
import type { Writing } from './writing.ts'

/** Returns a composer that, once started, opens what the user wants to write, and saves it automatically. */
export function createComposer(writing: Writing): Composer {
  const composer = new Composer(writing)
  writing.sendNow = () => sendNow(composer)
  followIntent(composer)
  autosave(composer)
  finishBeforeSuspension(composer)
  rememberWhileSending(composer)
  return composer
}

/**
 * Phones may never continue a page that is in the background. So the latest changes are saved immediately, and a
 * message that the user has sent doesn't wait until that can no longer be undone.
 */
function finishBeforeSuspension(composer: Composer): void {
  const finish = () => {
    allowRetry(composer)
    saveChanges(composer)
    sendNow(composer)
  }
  composer.effect(
    () => [],
    () => composer.writing.workspace.environment.onSuspend(finish),
  )
}
