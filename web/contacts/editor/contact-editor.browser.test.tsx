/*
 * Runs parts of the contact editor in a real browser, because the tests depend on keyboard input,
 * focus and layout. Small wrapper components supply a form with a new contact, as the sections
 * can't render without one. The stylesheet is imported for the layout test, which measures its
 * effect.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useForm } from '../../ui/use-form.ts'
import { Categories } from './Categories.tsx'
import './contact-editor.css'
import { newContact } from './contact-form.ts'
import { Dates } from './Dates.tsx'

function Tags() {
  return <Categories form={useForm(() => newContact([], '', 'individual'))} />
}

function Birthdays() {
  return <Dates form={useForm(() => newContact([], '', 'individual'))} />
}

test('people can type a birthday with Arabic and Persian digits', async () => {
  const screen = await render(<Birthdays />)
  await userEvent.click(screen.getByRole('button', { name: 'Add date' }))
  // The day uses Arabic digits and the year Persian ones, which are different characters. Both
  // have to end up as Western digits.
  await userEvent.type(screen.getByLabelText('Date day 1'), '٢٠')
  await userEvent.type(screen.getByLabelText('Date year 1'), '۱۹۶۵')
  await expect.element(screen.getByLabelText('Date day 1')).toHaveValue('20')
  await expect.element(screen.getByLabelText('Date year 1')).toHaveValue('1965')
})

test('phones show the button that adds a person with a long address to a group', async () => {
  const screen = await render(
    <ul className="member-list" style={{ width: 290 }}>
      <li>
        <span>katarzyna.wisniewska.1948@poczta.szkola.example</span>
        <button type="button">Add</button>
      </li>
    </ul>,
  )
  // Content that doesn't fit makes the scroll width exceed the client width, which would push the
  // button out of view.
  const list = screen.getByRole('list').element()
  expect(list.scrollWidth).toBeLessThanOrEqual(list.clientWidth)
})

test('people can type the next tag after they have added one with the button', async () => {
  const screen = await render(<Tags />)
  await userEvent.type(screen.getByLabelText('New contact category'), 'Board')
  await userEvent.click(screen.getByRole('button', { name: 'Add tag' }))
  // No field is clicked before typing, so the text arrives in the input just if adding the first
  // tag returned the focus there. Tab then reaches the button and Enter presses it.
  await userEvent.keyboard('Rowing{Tab}{Enter}')
  await expect.element(screen.getByRole('button', { name: 'Remove category Rowing' })).toBeVisible()
  await expect.element(screen.getByLabelText('New contact category')).toHaveFocus()
})
