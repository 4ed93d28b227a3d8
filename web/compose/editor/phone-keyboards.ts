import { Extension } from '@tiptap/core'
import { NodeSelection, Plugin, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { isAtImage, leaveImage } from './image-lines.ts'

/** ProseMirror's types leave these out. */
type ViewWithSelection = EditorView & { domSel: { suppressChanges(): void } }
type ViewWithInput = EditorView & { input: { lastIOSEnter: number } }

/** Lets people write with the keyboards of phones as on computers, although these send other events. */
export const PhoneKeyboards = Extension.create({
  name: 'phoneKeyboards',
  // Before everything else that handles keys and text.
  priority: 2000,
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleKeyPress: pressEnter,
        handleDOMEvents: {
          beforeinput: (view, event) =>
            insertLines(view, event) || deleteBackward(view, event) || replaceLines(view, event),
          compositionstart: startComposition,
          compositionend: endComposition,
        },
      },
    }),
  ],
})

/** Prepares for text that phone keyboards and accents compose, which doesn't cause `handleTextInput`. */
function startComposition(view: EditorView): void {
  leaveImage(view)
  const { empty, $from: $start, $to } = view.state.selection
  const isInLink = $start.marksAcross($to)?.some(({ type }) => type.name === 'link')
  // Chromium often repeats the first letter of a word that replaces text, except within a link. Firefox would lose a word
  // that replaces the whole text.
  if (!empty && !isInLink) view.dispatch(view.state.tr.deleteSelection())
  const { selection, storedMarks, tr } = view.state
  const { $from } = selection
  const isAtStart = $from.parent.isTextblock && $from.parentOffset === 0
  // ProseMirror then adds an element before the caret. Without it, Chromium often repeats the first letter below an image.
  if (isAtStart && Selection.findFrom(tr.doc.resolve($from.before()), -1) instanceof NodeSelection)
    view.dispatch(tr.setStoredMarks(storedMarks ?? $from.marks()))
}

/**
 * Keeps an image selected that was tapped while a word was being composed. Android completes the word after the tap, and
 * Chromium then moves the selection to the text below the image.
 */
function endComposition(view: EditorView): void {
  if (isAtImage(view)) (view as ViewWithSelection).domSel.suppressChanges()
}

/**
 * Handles Backspace like the key, unless it deletes a single character. Android's keyboards often send no key but only
 * this event. Chromium would then delete an image without selecting it first or the last letter above a selected one,
 * lose the images of a list item that joins the one above, and change the text size of joined lines.
 */
function deleteBackward(view: EditorView, event: InputEvent): boolean {
  const { empty, $from } = view.state.selection
  const isCharacter = empty && $from.parent.isTextblock && $from.parentOffset > 0
  if (event.inputType !== 'deleteContentBackward' || !event.cancelable || isCharacter) return false
  event.preventDefault()
  return pressKey(view, new KeyboardEvent('keydown', { key: 'Backspace' }))
}

/**
 * Pastes several lines at once, which the keyboards of phones insert from their clipboard. Chromium would put the caret
 * into the last line, one letter before its end for each line break.
 */
function insertLines(view: EditorView, event: InputEvent): boolean {
  // A single line break is the Enter key.
  if (!isInsertion(event) || !/.\n|\n./s.test(event.data)) return false
  event.preventDefault()
  return view.pasteText(event.data)
}

/**
 * Replaces several lines with text that the keyboards of phones don't compose, such as a digit. Chromium would add cells
 * to a table, or put the text into a new table.
 */
function replaceLines(view: EditorView, event: InputEvent): boolean {
  const { $from, $to } = view.state.selection
  const isInLine = $from.parent.isTextblock && $from.sameParent($to)
  if (!isInsertion(event) || isInLine) return false
  event.preventDefault()
  leaveImage(view)
  view.dispatch(view.state.tr.insertText(event.data).scrollIntoView())
  return true
}

/**
 * Handles Enter like on computers. ProseMirror leaves the key to Chromium on Android, which would ignore it while several
 * lines are selected, never end a quote, and move the rest of a list item below its other lines.
 */
function pressEnter(view: EditorView, event: KeyboardEvent): boolean {
  // On iPhones, ProseMirror handles the key itself soon after.
  const isHandled = (view as ViewWithInput).input.lastIOSEnter > 0
  return event.key === 'Enter' && !isHandled && pressKey(view, event)
}

function isInsertion(event: InputEvent): event is InputEvent & { data: string } {
  return event.inputType === 'insertText' && !!event.data && event.cancelable
}

function pressKey(view: EditorView, event: KeyboardEvent): boolean {
  return view.someProp('handleKeyDown', (handle) => handle(view, event)) === true
}
