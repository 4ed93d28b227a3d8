/*
 * Runs the keyboard shortcuts in a real browser, since they depend on focus, open dialogs and
 * native undo. Each test gets fresh markup, a new workspace and newly added shortcuts, while
 * `mail`, `undo` and `compose` are shared and only have their calls cleared. A `message` assigned
 * to `mail` therefore stays for the tests after it, so the print test, which first needs none, has
 * to run before others that open one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { MailSource } from '../api/source.ts'
import { pageEnvironment } from '../lib/environment.ts'
import { Workspace } from '../workspace/workspace.ts'
import { mailKeyboardShortcuts } from './keyboard.ts'
import type { MailController } from './store/mail-controller.ts'
import { testMessage } from './test-mail.ts'

/**
 * Has only what the tested shortcuts read. Row `b` shares its thread with the message that the
 * last test opens.
 */
const mail = {
  isShown: true,
  readerExpanded: false,
  rows: [testMessage({ id: 'a', threadId: 'other' }), testMessage({ id: 'b', threadId: 'conversation' })],
  actionBusy: false,
  checkedRows: [],
  searchInput: { current: null },
  readerScroll: { current: null },
  navigate: vi.fn(),
  deselect: vi.fn(),
  clearChecked: vi.fn(),
}
const undo = { text: 'Archived.', run: vi.fn(async () => {}) }
const compose = vi.fn()
let workspace: Workspace
let stop: () => void

beforeEach(() => {
  document.body.innerHTML = `
    <nav id="workspace-navigation"><button>Inbox</button></nav>
    <section class="inbox-pane"><ul role="list"><li class="message-row selected" tabindex="0">One</li></ul></section>
    <section class="reader-pane" hidden><article class="reading">Letter</article></section>
    <textarea></textarea>`
  workspace = new Workspace({} as MailSource, pageEnvironment)
  workspace.notices.offerUndo(undo)
  workspace.commands.set({ compose })
  stop = mailKeyboardShortcuts(workspace, () => mail as unknown as MailController)
})
afterEach(() => {
  // Without this, the listener would stay on `document` and handle the keys of the next test
  // first, with the old workspace.
  stop()
  vi.clearAllMocks()
})

/**
 * Returns whether a shortcut claimed the key. The event has to bubble to reach the listener on
 * `document`, and without `cancelable`, `defaultPrevented` would stay false.
 */
function press(key: string, options: KeyboardEventInit = {}, target: Element = document.body): boolean {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options })
  target.dispatchEvent(event)
  return event.defaultPrevented
}

test('keys move through the list, compose and undo, but not while typing', () => {
  expect(press('j')).toBe(true)
  expect(mail.navigate).toHaveBeenCalledWith(1, undefined)
  expect([press('c'), press('z', { ctrlKey: true }), press('C')]).toEqual([true, true, false])
  expect(compose).toHaveBeenCalledOnce()
  expect(undo.run).toHaveBeenCalledOnce()
  const field = document.querySelector('textarea')!
  expect([press('k', {}, field), press('z', { ctrlKey: true }, field)]).toEqual([false, false])
  press('Escape')
  expect(mail.deselect).toHaveBeenCalledOnce()
})

test('after a click into the text of a message, Escape moves the focus to its row', async () => {
  expect(document.activeElement).toBe(document.body)
  press('Escape')
  await expect.element(page.getByRole('listitem')).toHaveFocus()
})

test('Ctrl+P prints the open message instead of the page', () => {
  expect(press('p', { ctrlKey: true })).toBe(false)
  Object.assign(mail, { message: testMessage() })
  expect(press('p', { ctrlKey: true })).toBe(true)
  expect(document.querySelector('iframe[data-tavro-print]')).not.toBeNull()
})

test('shortcuts work on keyboards with another alphabet, but follow the letters of Latin ones', () => {
  // The Cyrillic and Hebrew letters are matched by their place on the keyboard, `code`. Latin
  // letters aren't, and `ğ` is one of them although it isn't ASCII.
  press('о', { code: 'KeyJ' })
  press('ב', { code: 'KeyC' })
  press('я', { code: 'KeyZ', ctrlKey: true })
  expect([mail.navigate, compose, undo.run].map((command) => command.mock.calls.length)).toEqual([1, 1, 1])
  // On a Dvorak keyboard, the letter "h" is at this place, and on a Turkish F keyboard "ğ" at the next.
  expect([press('h', { code: 'KeyJ' }), press('ğ', { code: 'KeyC' })]).toEqual([false, false])
})

test('without anything to undo, Ctrl+Z leaves text in other fields unchanged', async () => {
  workspace.notices.set({ undo: null })
  const field = document.querySelector('textarea')!
  await userEvent.type(field, 'Half a reply')
  document.querySelector<HTMLElement>('.message-row')!.focus()
  // Needs a real key press, because a dispatched event wouldn't trigger the undo of the browser.
  // The row has the focus, as in a text field the shortcut leaves the key alone.
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(field.value).toBe('Half a reply')
})

test('no key opens the composer where writing is unavailable', () => {
  workspace.commands.set({ compose: undefined })
  expect(press('c')).toBe(false)
  expect(compose).not.toHaveBeenCalled()
})

test('shortcuts do nothing while a dialog is open', () => {
  const dialog = document.body.appendChild(document.createElement('dialog'))
  dialog.showModal()
  // Sent to `body`, outside of the dialog, so it is enough that one is open anywhere on the page.
  press('j')
  press('Escape')
  dialog.remove()
  expect([mail.navigate, mail.deselect].map((command) => command.mock.calls.length)).toEqual([0, 0])
})

test('F6 moves through the visible panes and restores the focus in each', () => {
  const focusedTexts = ['F6', 'F6', 'F6'].map((key) => {
    press(key)
    return document.activeElement?.textContent
  })
  // The reader is hidden, so only the navigation and the list take turns.
  expect(focusedTexts).toEqual(['Inbox', 'One', 'Inbox'])
  press('F6', { shiftKey: true })
  expect(document.activeElement?.textContent).toBe('One')
})

test('Escape closes a message that was opened from its conversation, and moves the focus to the row of that', async () => {
  document.querySelector('ul')!.innerHTML = `
    <li class="message-row" data-id="a" tabindex="0">One</li>
    <li class="message-row" data-id="b" tabindex="0">Two</li>`
  const reader = document.querySelector<HTMLElement>('.reader-pane')!
  reader.hidden = false
  const control = reader.appendChild(document.createElement('button'))
  // Message `c` has no row of its own. Its thread leads to row `b`, which shows Two.
  Object.assign(mail, { message: testMessage({ id: 'c', threadId: 'conversation' }) })
  const disable = () => {
    control.disabled = true
  }
  const replace = () => {
    control.remove()
    document.querySelector('li')!.focus()
  }
  // Closing may disable the focused button, or remove it and focus the first row. The focus has to
  // end on the second row in both cases.
  for (const change of [disable, replace]) {
    control.disabled = false
    control.focus()
    mail.deselect.mockImplementationOnce(change)
    press('Escape')
    await expect.element(page.getByText('Two')).toHaveFocus()
  }
  reader.append(control)
  control.focus()
  mail.deselect.mockImplementationOnce(replace)
  press('Escape')
  // Follows at once, without waiting: the focus must be on the row by the time this key has been
  // handled.
  press('ArrowDown')
  expect(document.activeElement?.textContent).toBe('Two')
})
