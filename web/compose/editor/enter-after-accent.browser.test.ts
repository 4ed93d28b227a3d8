/*
 * Sends compositions and Enter keys to an editor that takes the browser for Safari, and counts the
 * list items after each key.
 */
import { expect, test } from 'vitest'

test('starts a new list item in Safari if Enter follows an accent, but not if it accepts a word', async () => {
  // ProseMirror recognizes Safari when it is loaded.
  Object.defineProperty(navigator, 'vendor', { value: 'Apple Computer, Inc.' })
  const { MessageEditor } = await import('./message-editor.ts')
  const { element, framework } = new MessageEditor('<ul><li>café</li></ul>', [], 'Message', {
    onChange() {},
    onNotice() {},
  })
  document.body.append(element)
  // The list, its item and the paragraph each take one position before the text, so this is the
  // end of the word.
  framework.commands.focus('café'.length + 3)
  for (const [keyCode, items] of [
    [229, 1],
    [13, 2],
  ] as const) {
    for (const type of ['compositionstart', 'compositionend'])
      framework.view.dom.dispatchEvent(new CompositionEvent(type, { bubbles: true }))
    const press = { key: 'Enter', keyCode, bubbles: true, cancelable: true }
    framework.view.dom.dispatchEvent(new KeyboardEvent('keydown', press))
    expect(element.querySelectorAll('li').length).toBe(items)
  }
})
