import { pasteWithoutControlCharacters } from '../pasted-text.ts'
import { enableBackdropClose } from './backdrop-close.ts'
import { ignoreMisplacedClicks } from './misplaced-clicks.ts'
import { ignoreMisplacedKeys } from './misplaced-keys.ts'
import { supportPageTranslation } from './page-translation.ts'
import { copyWithoutFormatting } from './plain-copies.ts'
import { enablePressFocus } from './press-focus.ts'
import { keepPrintedPosition } from './printed-position.ts'
import { recoverFocus } from './recover-focus.ts'
import { returnToTextAfterTab } from './text-after-tab.ts'
import { acceptUnsteadyClicks } from './unsteady-clicks.ts'

/**
 * Changes how the whole page reacts to clicks, keys and the browser's own commands, so that no component has to. Call
 * this before anything is rendered, because some of these have to see the events first.
 */
export function preparePage(): void {
  enableBackdropClose()
  // First, because it corrects what was clicked.
  acceptUnsteadyClicks()
  ignoreMisplacedClicks()
  ignoreMisplacedKeys()
  returnToTextAfterTab()
  recoverFocus()
  enablePressFocus()
  copyWithoutFormatting()
  pasteWithoutControlCharacters()
  supportPageTranslation()
  keepPrintedPosition()
}
