import { Composer } from './composer.ts'
import { followIntent } from './open-draft.ts'
import { autosave } from './save-draft.ts'
import type { Writing } from './writing.ts'

/** Returns a composer that, once started, opens what the user wants to write, and saves it automatically. */
export function createComposer(writing: Writing): Composer {
  const composer = new Composer(writing)
  followIntent(composer)
  autosave(composer)
  return composer
}
