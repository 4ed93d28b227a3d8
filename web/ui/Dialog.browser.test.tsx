/*
 * Runs dialogs in a browser and checks when they close, when they stay open and where the focus
 * goes. Small host components open a dialog from a button and keep its state, while other tests
 * render the dialog directly and change it with rerender. Some steps go through userEvent; others
 * dispatch an event or close the element to stand for what a browser does by itself. Page and
 * Names share one mock as their close callback.
 */
import { Activity, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Dialog } from './Dialog.tsx'
import { Modal } from './Modal.tsx'
import { enableBackdropClose } from './page/backdrop-close.ts'
import { recoverFocus } from './page/recover-focus.ts'

recoverFocus()

const confirmMock = vi.fn()

/**
 * With busy false, Save sets working to false again and changes nothing. With busy true, it makes
 * the dialog busy and disables Save itself, and nothing here resets that.
 */
function Page({ busy = false }) {
  const [open, setOpen] = useState(false)
  const [working, setWorking] = useState(false)
  const close = () => {
    confirmMock()
    setOpen(false)
  }
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Move
      </button>
      {open && (
        <Dialog title="Move message" closeLabel="Close organization dialog" busy={working} onClose={close}>
          <button type="button" disabled={working} onClick={() => setWorking(busy)}>
            Save
          </button>
          <input type="file" aria-label="File" />
        </Dialog>
      )}
    </>
  )
}

/**
 * After 50 ms, one state change both enables the opener and removes the dialog, so the dialog goes
 * while its opener is still disabled in the DOM.
 */
function BulkPage() {
  const [state, setState] = useState<'idle' | 'open' | 'saving'>('idle')
  const save = () => {
    setState('saving')
    setTimeout(() => setState('idle'), 50)
  }
  return (
    <>
      <button type="button" disabled={state === 'saving'} onClick={() => setState('open')}>
        Label 3 messages
      </button>
      {state !== 'idle' && (
        <Dialog title="Label" closeLabel="Close" busy={state === 'saving'} onClose={() => setState('idle')}>
          <button type="button" disabled={state === 'saving'} onClick={save}>
            Save
          </button>
        </Dialog>
      )}
    </>
  )
}

const dialog = () => document.querySelector('dialog')

test('Escape closes the dialog, and the focus returns to the opener', async () => {
  const screen = await render(<Page />)
  const opener = screen.getByRole('button', { name: 'Move' })
  await opener.click()
  await expect.element(screen.getByRole('dialog', { name: 'Move message' })).toBeVisible()

  // A file field also sends "cancel" when its file chooser is closed.
  screen
    .getByLabelText('File')
    .element()
    .dispatchEvent(new Event('cancel', { bubbles: true }))
  expect(dialog()).not.toBeNull()

  // In Safari, only key code 229 shows that a key press belongs to an input method.
  const ofInputMethod = { key: 'Escape', keyCode: 229, bubbles: true }
  screen.getByLabelText('File').element().dispatchEvent(new KeyboardEvent('keydown', ofInputMethod))
  expect(dialog()).not.toBeNull()

  await userEvent.keyboard('{Escape}')
  expect(dialog()).toBeNull()
  expect(document.activeElement).toBe(opener.element())
})

test('Chromium has time to tell screen readers where the focus is before the history changes', async () => {
  const screen = await render(<Page />)
  await screen.getByRole('button', { name: 'Move' }).click()
  // Read while the dialog is open. If it is 1 here, it must still be 1 after 300 ms and drop to 0
  // later. The fallback to 0 covers a history entry without state.
  const depth = history.state.covers
  await userEvent.keyboard('{Escape}')
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(history.state.covers).toBe(depth)
  await expect.poll(() => history.state?.covers ?? 0).toBe(depth - 1)
})

test('the focus returns to the page if a dialog opens another one and closes first', async () => {
  const page = (...titles: string[]) => (
    <>
      <button type="button">Share contact</button>
      {titles.map((title) => (
        <Dialog key={title} title={title} closeLabel="Close" onClose={vi.fn()}>
          <p />
        </Dialog>
      ))}
    </>
  )
  const screen = await render(page())
  const opener = screen.getByRole('button', { name: 'Share contact' })
  await opener.click()
  // Card opens first, New message opens above it, Card goes, then New message. The key keeps New
  // message mounted when Card is removed. When it closes, its opener Card is no longer connected,
  // so Modal falls back to the return target stored for Card, which is the button.
  for (const titles of [['Card'], ['Card', 'New message'], ['New message'], []]) await screen.rerender(page(...titles))
  await expect.element(opener).toHaveFocus()
})

test('after a dialog was closed, people go on typing where they were', async () => {
  const page = (open: boolean) => (
    <>
      <input aria-label="Message" />
      {open && (
        <Dialog title="Templates" closeLabel="Close templates" onClose={vi.fn()}>
          <input aria-label="Search" data-autofocus />
        </Dialog>
      )}
    </>
  )
  const screen = await render(page(false))
  await screen.getByLabelText('Message').click()
  // Three steps left from position 4 put the caret at 1, between H and l. The later "e" gives
  // "Hello" only if the caret comes back too; at the end it would give "Hlloe".
  await userEvent.keyboard('Hllo{ArrowLeft}{ArrowLeft}{ArrowLeft}')
  await screen.rerender(page(true))
  await screen.rerender(page(false))
  await userEvent.keyboard('e')
  await expect.element(screen.getByLabelText('Message')).toHaveValue('Hello')
})

test('dialogs that were hidden with the page reopen with their state, in the same order', async () => {
  const close = vi.fn()
  const page = (visible: boolean, nested = true) => (
    <Activity mode={visible ? 'visible' : 'hidden'}>
      <Dialog title="Settings" closeLabel="Close settings" onClose={close}>
        {nested && (
          <Dialog title="Replies" closeLabel="Close replies" onClose={close}>
            <input aria-label="Text" />
          </Dialog>
        )}
      </Dialog>
    </Activity>
  )
  // Opened in two steps so that Settings is already modal before Replies. Layout effects of
  // children run first, so mounting both at once would show Replies first and put it below
  // Settings.
  const screen = await render(page(true, false))
  await screen.rerender(page(true))
  await screen.getByLabelText('Text').fill('On the boat')
  await screen.rerender(page(false))
  expect(document.querySelector('dialog[open]')).toBeNull()
  await screen.rerender(page(true))
  // Works only if Replies was reopened above Settings, because the topmost modal dialog makes the
  // rest of the page inert. The mock leaves the dialog open, so its text can still be read
  // afterwards.
  await screen.getByRole('button', { name: 'Close replies' }).click()
  expect(close).toHaveBeenCalledOnce()
  await expect.element(screen.getByLabelText('Text')).toHaveValue('On the boat')
})

test('the keyboard scrolls a long text, whichever button has the focus', async () => {
  await render(
    <Dialog title="Meeting" closeLabel="Close event" onClose={vi.fn()}>
      <p style={{ height: 5000 }}>Agenda</p>
    </Dialog>,
  )
  const body = document.querySelector<HTMLElement>('.dialog-body')!
  body.style.overflow = 'auto'
  await userEvent.keyboard('{PageDown}')
  await expect.poll(() => body.scrollTop).toBeGreaterThan(0)
  await userEvent.keyboard('{Tab}{PageUp}')
  await expect.poll(() => body.scrollTop).toBe(0)
})

test('a busy dialog stays open', async () => {
  // Tests that ran earlier may have called the shared mock.
  confirmMock.mockClear()
  const end = enableBackdropClose()
  const screen = await render(<Page busy />)
  await screen.getByRole('button', { name: 'Move' }).click()
  await screen.getByRole('button', { name: 'Save' }).click()

  await userEvent.keyboard('{Escape}')
  const beside = { bubbles: true, clientX: 1, clientY: 1 }
  dialog()!.dispatchEvent(new MouseEvent('mousedown', beside))
  dialog()!.dispatchEvent(new MouseEvent('click', beside))
  // What the browser does itself on the second Escape, after a disabled button has lost the focus.
  dialog()!.close()
  // The close event arrives asynchronously, hence the poll. Its handler in Modal calls showModal
  // again and then close, where busy keeps onClose from running.
  await expect.poll(() => dialog()!.matches(':modal')).toBe(true)
  expect(confirmMock).not.toHaveBeenCalled()
  end()
})

test('a dialog that asks whether to discard changes stays open when Back is pressed twice', async () => {
  const ask = vi.fn()
  await render(
    <Dialog title="New event" closeLabel="Close event" onClose={ask}>
      <input aria-label="Title" />
    </Dialog>,
  )
  // What Chromium on Android does itself on the second press, without a key event.
  dialog()!.dispatchEvent(new Event('cancel'))
  // The event above isn't cancelable, so Modal doesn't ask yet. The close event that follows makes
  // it reopen the dialog and call onClose, so the mock runs once, not twice.
  dialog()!.close()
  await expect.poll(() => dialog()!.matches(':modal')).toBe(true)
  expect(ask).toHaveBeenCalledOnce()
})

test('Back leaves a page that is a dialog and cannot be closed', async () => {
  await render(
    <Modal className="dialog" labelledBy="title">
      <h1 id="title">Sign in</h1>
    </Modal>,
  )
  const cancel = vi.fn()
  dialog()!.addEventListener('cancel', cancel)
  // Without its key event, Escape is the same to Chromium as Back on Android.
  window.addEventListener('keydown', (event) => event.stopImmediatePropagation(), { capture: true, once: true })
  // The listener stops the event before React sees it but doesn't prevent its default, so only the
  // browser's own handling is left. Without onClose, Modal sets closedby to "none", and then no
  // cancel event is sent.
  await userEvent.keyboard('{Escape}')
  expect(cancel).not.toHaveBeenCalled()
})

test('a click on the backdrop closes the dialog, dragging out of the dialog does not', async () => {
  const end = enableBackdropClose()
  const screen = await render(<Page />)
  await screen.getByRole('button', { name: 'Move' }).click()
  // Only the height varies: x stays 4 pixels inside the left edge, so y = 1 lies above the dialog
  // and top + 4 lies within it.
  const at = (type: string, clientY: number) => {
    const event = new MouseEvent(type, { bubbles: true, clientX: dialog()!.getBoundingClientRect().left + 4, clientY })
    dialog()!.dispatchEvent(event)
  }
  const inside = dialog()!.getBoundingClientRect().top + 4

  at('mousedown', inside)
  at('click', 1)
  expect(dialog()).not.toBeNull()
  at('mousedown', 1)
  at('click', 1)
  await expect.poll(dialog).toBeNull()
  end()
})

function Names() {
  const [names, setNames] = useState(['Ada', 'Ben', 'Cy'])
  const remove = (removedName: string) => setNames(names.filter((name) => name !== removedName))
  return (
    <Dialog title="Names" closeLabel="Close names" onClose={confirmMock}>
      <ul>
        {names.map((name) => (
          <li key={name}>
            <button type="button" onClick={() => remove(name)}>
              {name}
            </button>
          </li>
        ))}
      </ul>
      <input aria-label="Name" />
    </Dialog>
  )
}

test('the focus moves to a neighbor when the focused control is removed', async () => {
  const screen = await render(<Names />)
  const focused = () => document.activeElement?.textContent || document.activeElement?.ariaLabel
  ;(screen.getByRole('button', { name: 'Ben' }).element() as HTMLElement).focus()
  // Enter removes the focused name each time. Ben leads to Cy, the next one; Cy was the last, so
  // the focus goes back to Ada; with no names left, it goes to the input.
  for (const next of ['Cy', 'Ada', 'Name']) {
    await userEvent.keyboard('{Enter}')
    await expect.poll(focused).toBe(next)
  }
})

test('the focus returns to the opener if that is disabled until the dialog closes', async () => {
  const screen = await render(<BulkPage />)
  await screen.getByRole('button', { name: 'Label 3 messages' }).click()
  await screen.getByRole('button', { name: 'Save' }).click()
  // Modal finds the opener disabled during cleanup and tries again in a microtask, when React has
  // enabled it.
  await expect.element(screen.getByRole('button', { name: 'Label 3 messages' })).toHaveFocus()
})
