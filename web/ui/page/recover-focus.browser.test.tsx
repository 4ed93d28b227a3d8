/*
 * Renders small pages, focuses a control, and then removes, disables or hides it from input, to
 * see where the focus ends up. The listeners and the mutation observer are registered once and
 * stay for all tests, so every test first focuses something of its own, which replaces the
 * remembered element. The observer reports a change after the code that made it, so most
 * expectations wait for the focus instead of reading it at once.
 */
import { useState } from 'react'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Modal } from '../Modal.tsx'
import { recoverFocus } from './recover-focus.ts'

recoverFocus()

function Reply() {
  const [hasNotice, setNotice] = useState(true)
  return (
    <Modal labelledBy="" className="">
      <textarea />
      <select>
        <option>Ada</option>
        <option>Ben</option>
      </select>
      <p>This message was sent to another address.</p>
      <div>
        {hasNotice && (
          <button type="button" onClick={() => setNotice(false)}>
            Keep current
          </button>
        )}
      </div>
    </Modal>
  )
}

test('somebody who has closed a notice with the mouse goes on writing, instead of changing the sender', async () => {
  const page = await render(<Reply />)
  const text = page.getByRole('textbox')
  await text.fill('Hello')
  await page.getByRole('button').click()
  // In the select, these letters would choose Ben. A click on a button doesn't make it match
  // :focus-visible, so the textarea that had the focus before is still remembered, and it is
  // preferred to the nearest control.
  await userEvent.keyboard(' Ben')
  await expect.element(text).toHaveValue('Hello Ben')
})

test('a removed control leaves the focus to the one before it, not to the first one of the dialog', async () => {
  const page = await render(<Reply />)
  ;(page.getByRole('button').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  // The textarea is the first control and the select stands between it and the button, so only a
  // search that starts from the removed button ends here.
  await expect.element(page.getByRole('combobox')).toHaveFocus()
})

test('a field gets the focus back after the form was inert while a message was being sent', async () => {
  const form = (isSending: boolean) => (
    <form inert={isSending}>
      <input />
    </form>
  )
  const page = await render(form(false))
  const field = page.getByRole('textbox')
  await field.click()
  await page.rerender(form(true))
  // Browsers may take the focus from an inert element a little later. Without this wait, the form
  // could be usable again before the field has lost the focus, and nothing would have to be
  // recovered.
  await expect.poll(() => document.activeElement).toBe(document.body)
  // The field is connected and not disabled, which otherwise looks as if somebody had clicked next
  // to it. Only the change of `inert` on the form around it tells recover to go on.
  await page.rerender(form(false))
  await expect.element(field).toHaveFocus()
})

interface MailProps {
  rows?: string[]
  open?: string
  checked?: string[]
  busy?: boolean
  hasMore?: boolean
}

/**
 * Rows have keys, so a row that stays keeps its element. Without an open row, "Delete" is really
 * disabled and loses the focus, while "Next" only has `aria-disabled` and keeps it.
 */
function Mail({ rows = ['a', 'b', 'c'], open, checked = [], busy, hasMore }: MailProps) {
  return (
    <section>
      <button type="button">Unread</button>
      <div className="scroller" aria-busy={busy}>
        <div>
          {rows.map((row) => (
            // biome-ignore lint/a11y/noNoninteractiveTabindex: like the rows of messages
            <div key={row} tabIndex={0} data-scroll-id={row} aria-current={row === open || undefined}>
              {row}
              <input type="checkbox" readOnly checked={checked.includes(row)} />
            </div>
          ))}
        </div>
        {hasMore && <button type="button">Load more</button>}
      </div>
      {checked.length > 0 && <button type="button">Delete selected</button>}
      <button type="button" disabled={!open}>
        Delete
      </button>
      <button type="button" aria-disabled={!open}>
        Next
      </button>
    </section>
  )
}

// Each case has the text of the focused element, the props before and after one update, and the
// text of the element that must have the focus then. For example, when "b" is removed from a, b
// and c, the focus goes to "c", but when "c" is removed, there is no next row and it goes back to
// "b". With "Next", the body never gets the focus, so recover only goes on if isUsable rejects the
// button.
test.each<[string, string, MailProps, MailProps, string]>([
  ['the next row after its row was removed', 'b', {}, { rows: ['a', 'c'] }, 'c'],
  ['the last row after the last one was removed', 'c', {}, { rows: ['a', 'b'] }, 'b'],
  ['the next row after the open one was deleted', 'Delete', { open: 'b' }, { rows: ['a', 'c'] }, 'c'],
  [
    'the row after the first of those that were deleted',
    'Delete selected',
    { checked: ['a', 'b'] },
    { rows: ['c'] },
    'c',
  ],
  ['the first row that was selected', 'Delete selected', { checked: ['b', 'c'] }, {}, 'b'],
  ['the row that was closed', 'Delete', { open: 'b' }, {}, 'b'],
  ['the row that was closed, from a button that keeps the focus at the end', 'Next', { open: 'b' }, {}, 'b'],
  ['the button while another row is open', 'Delete', { open: 'b' }, { rows: ['a', 'c'], open: 'c' }, 'Delete'],
  [
    'the first new row after the last page was loaded',
    'Load more',
    { open: 'b', hasMore: true },
    { rows: ['a', 'b', 'c', 'd', 'e'], open: 'b' },
    'd',
  ],
  ['the nearest button when the list is empty', 'a', { rows: ['a'] }, { rows: [] }, 'Unread'],
])('the focus moves to %s', async (_, focused, before, after, expected) => {
  // Without an exact match, "a" would also find "Unread", and "Delete" would also find "Delete
  // selected".
  const page = await render(<Mail {...before} />)
  ;(page.getByText(focused, { exact: true }).element() as HTMLElement).focus()
  await page.rerender(<Mail {...after} />)
  await expect.element(page.getByText(expected, { exact: true })).toHaveFocus()
})

test('the focus waits for the new rows while a list is loading', async () => {
  const page = await render(<Mail rows={['a']} />)
  ;(page.getByText('a', { exact: true }).element() as HTMLElement).focus()
  // The row is gone, but its list is busy, so the focus has to stay on the body instead of moving
  // to "Unread". The removed row is still remembered, so the next change starts another search,
  // which finds "b".
  await page.rerender(<Mail rows={[]} busy />)
  await page.rerender(<Mail rows={['b']} />)
  await expect.element(page.getByText('b')).toHaveFocus()
})

test('in a dialog, the focus stays there while the list behind it changes', async () => {
  const content = (rows: string[], hasNotice: boolean) => (
    <>
      <Mail rows={rows} open={rows[0]} />
      <Modal labelledBy="" className="">
        <button type="button">Close</button>
        {hasNotice && <button type="button">Dismiss</button>}
      </Modal>
    </>
  )
  const page = await render(content(['a'], true))
  ;(page.getByText('Dismiss').element() as HTMLElement).focus()
  // "Dismiss" still has the focus and can be used, so recover leaves it there when the row behind
  // the dialog is replaced.
  await page.rerender(content(['b'], true))
  await page.rerender(content(['b'], false))
  await expect.element(page.getByText('Close')).toHaveFocus()
})

test('after another mailbox was opened, the focus moves to its first message, not to the search', async () => {
  const content = (mailbox: string, rows: string[]) => (
    <div>
      <header>
        <input aria-label="Search" />
      </header>
      <main key={mailbox}>
        <button type="button">All inboxes</button>
        <Mail rows={rows} />
      </main>
    </div>
  )
  const page = await render(content('a', ['a']))
  ;(page.getByText('All inboxes').element() as HTMLElement).focus()
  // The new key makes React replace all of `main`, so the focused button is removed although an
  // equal one appears. There is no message yet, so the focus has to wait on the body until the
  // next update brings one.
  await page.rerender(content('b', []))
  expect(document.activeElement).toBe(document.body)
  await page.rerender(content('b', ['b']))
  await expect.element(page.getByText('b', { exact: true })).toHaveFocus()
})

function QuickReply() {
  const [isActive, setActive] = useState(true)
  return (
    <section>
      {isActive && (
        <button type="button" onBlur={() => setActive(false)}>
          Open in editor
        </button>
      )}
      <button type="button">Reply all</button>
      <input aria-label="Search" />
    </section>
  )
}

test('the focus reaches the clicked field, although the control before it disappears', async () => {
  const page = await render(<QuickReply />)
  ;(page.getByText('Open in editor').element() as HTMLElement).focus()
  // The blur removes the button while the focus is still on its way. The focusout event names the
  // field as its relatedTarget, so the button is forgotten before React handles the blur, and
  // recover doesn't take the focus to "Reply all".
  await page.getByRole('textbox').click()
  await userEvent.keyboard('hola')
  await expect.element(page.getByRole('textbox')).toHaveValue('hola')
})

/**
 * Emptying the position on blur changes the page, which makes the observer call recover right
 * after the click.
 */
function FirstMessage() {
  const [position, setPosition] = useState('1 of 3')
  return (
    <section>
      <button type="button" aria-disabled="true" onBlur={() => setPosition('')}>
        Previous
      </button>
      <span>{position}</span>
      <p>Hello</p>
    </section>
  )
}

test('a click into the text leaves a button that can do nothing more', async () => {
  const page = await render(<FirstMessage />)
  ;(page.getByRole('button').element() as HTMLElement).focus()
  // Text can't take the focus, so focusout has no relatedTarget and the button stays remembered.
  // It is still connected and not `:disabled`, which recover takes as a sign that it was left on
  // purpose.
  await page.getByText('Hello').click()
  // Makes sure that the page has changed before the focus is checked. Otherwise, the next line
  // could pass before recover has run.
  await expect.element(page.getByText('1 of 3')).not.toBeInTheDocument()
  expect(document.activeElement).toBe(document.body)
})
