/*
 * Tests tasks in the calendar, signed in as one account with the task list open. Most tests add or
 * change data directly in the mail server of the test and then refresh the page or save, which
 * imitates other devices. The results are read from the page and, where duplicates or lost changes
 * matter, also from the server's own store.
 */
import { expect } from '@playwright/test'
import type { JsonObject } from '../shared/lib/json.ts'
import { loseResponse, signIn, test } from './page.ts'

const MIRA = 'mira@tavro.test'

test.beforeEach(async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, MIRA)
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
})

test('saves a task once if the response is lost, and never overwrites a change by another device', async ({
  page,
  mail,
}) => {
  const { events } = mail.account(MIRA).calendars
  // Searches the server's store, not the page, so a duplicate that the page doesn't show is found
  // too.
  const tasksWithTitle = (title: string) => events.all().filter(({ content }) => content.title === title)
  const save = page.getByRole('button', { name: 'Save task' })
  const title = page.getByLabel('Task title')

  await page.getByRole('button', { name: 'New Task' }).click()
  await title.fill('Order lamps')
  await page.getByLabel('Task due setting').selectOption('day')
  // Must be set up before the click. The server may have stored the task although the page never
  // hears about it.
  await loseResponse(page, 'task-action')
  await save.click()
  await expect(page.getByText('These details are kept until the previous attempt is checked.')).toBeVisible()
  // The fields stay locked so that the second attempt repeats exactly the same task. Otherwise it
  // couldn't be recognized as the same one.
  await expect(title).toBeDisabled()
  await save.click()
  const today = page.getByRole('region', { name: 'Today' })
  await today.getByRole('button', { name: /Order lamps/ }).click()
  // The second click must find the task of the first attempt instead of creating another one.
  expect(tasksWithTitle('Order lamps')).toHaveLength(1)

  await title.fill('Order green lamps')
  const [stored] = tasksWithTitle('Order lamps')
  // Imitates another device: the priority changes on the server while the form still has the old
  // version open. The update must be recorded as well, in addition to replacing the content.
  stored!.content = { ...stored!.content, priority: 1 }
  events.recordUpdate(stored!.id)
  await save.click()
  await expect(page.getByRole('alert')).toContainText('This task changed elsewhere.')
  // The refused save must not cost the user the typed title. It is given up only after the
  // explicit "Discard edits" below.
  await expect(title).toHaveValue('Order green lamps')
  await page.getByRole('button', { name: 'Reload task' }).click()
  await page.getByRole('button', { name: 'Discard edits' }).click()
  await expect(page.getByLabel('Task priority')).toHaveValue('1')
  await title.fill('Order green lamps')
  await save.click()
  await expect(today.getByText('Order green lamps')).toBeVisible()
  // The final task has the new title and the priority of the other device, so neither change was
  // lost.
  expect(tasksWithTitle('Order green lamps')[0]?.content.priority).toBe(1)
})

test('completes one occurrence, and keeps the others', async ({ page }) => {
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  const occurrences = page.getByRole('button', { name: /Time sheet/ })
  await expect(occurrences.nth(2)).toBeVisible()
  // More occurrences could still arrive while the agenda is loading, which would make the count
  // below unreliable.
  await expect(page.getByText('Loading agenda...')).toBeHidden()
  const before = await occurrences.count()
  await occurrences.first().click()
  await page.getByRole('button', { name: 'Complete this occurrence' }).click()
  await expect(page.getByText('Task status saved.')).toBeVisible()
  // Exactly one fewer: completing the whole series would remove the others as well.
  await expect(occurrences).toHaveCount(before - 1)
})

test('shows a task immediately despite hundreds of events', async ({ page, mail }) => {
  const { calendars } = mail.account(MIRA)
  const calendarIds = new Set([calendars.defaultId])
  const add = (content: JsonObject) => calendars.addEvent({ calendarIds, content })
  // The events lie far in the past and share a calendar with the task, which is added last. A page
  // that simply read the first entries would show only events.
  for (let index = 0; index < 750; index++)
    add({ '@type': 'Event', uid: `dive-${index}`, title: 'Dive', start: '2020-01-05T10:00:00', duration: 'PT1H' })
  add({ '@type': 'Task', uid: 'lamp', title: 'Return the lamp' })
  await page.getByRole('button', { name: 'Refresh calendar' }).click()
  await expect(page.getByRole('button', { name: /Return the lamp/ })).toBeVisible()
  // The task has to appear without a further click, so the button for loading more must not be
  // needed either.
  await expect(page.getByRole('button', { name: 'Load more tasks' })).toBeHidden()
})

test('a task with participants can be completed, but not changed otherwise', async ({ page, mail }) => {
  const { calendars } = mail.account(MIRA)
  const participants = { iris: { calendarAddress: 'mailto:iris@example.org' } }
  calendars.addEvent({
    calendarIds: new Set([calendars.defaultId]),
    content: { '@type': 'Task', uid: 'report', title: 'Write the report', participants },
  })
  await page.getByRole('button', { name: 'Refresh calendar' }).click()
  const task = page.getByRole('button', { name: /Write the report/ })
  await task.click()
  await expect(page.getByLabel('Task title')).toBeDisabled()
  await expect(page.getByLabel('Task priority')).toBeDisabled()
  // The status is the only thing to edit here, since the title and priority are locked for a task
  // with participants.
  await page.getByLabel('Completed', { exact: true }).check()
  await page.getByRole('button', { name: 'Save task' }).click()
  await expect(page.getByText('Task saved.')).toBeVisible()
  // A completed task leaves the list of open ones.
  await expect(task).toBeHidden()
})

test('the start moves along with the due time only if both were the same', async ({ page, mail }) => {
  const { calendars } = mail.account(MIRA)
  const today = Temporal.Now.plainDateISO()
  const add = (title: string, start: string) =>
    calendars.addEvent({
      calendarIds: new Set([calendars.defaultId]),
      content: { '@type': 'Task', uid: title, title, start: `${today}T${start}`, due: `${today}T10:00:00` },
    })
  // iPhones store the due time also as the start.
  add('Call from an iPhone', '10:00:00')
  add('Call from a computer', '09:00:00')
  await page.getByRole('button', { name: 'Refresh calendar' }).click()
  // Maps each title to the start expected after the due time moves from 10:00 to 09:30. A start of
  // 10:00 equals the old due time and follows to 09:30, while 09:00 differs and stays.
  for (const [title, start] of Object.entries({ 'Call from an iPhone': '09:30', 'Call from a computer': '09:00' })) {
    await page.getByRole('button', { name: new RegExp(title) }).click()
    const due = page.getByLabel('Task due', { exact: true })
    // A click near the left edge puts the cursor into the first part of the date field, so that
    // typing begins with the month.
    await due.click({ position: { x: 12, y: 12 } })
    // Written in the order in which the field is filled: January 5, 2026 gives "01/05/2026".
    const date = today.toLocaleString('en-US', { month: '2-digit', day: '2-digit', year: 'numeric' })
    await due.pressSequentially(`${date}0930AM`)
    await expect(due).toHaveValue(`${today}T09:30`)
    await expect(page.getByLabel('Task start', { exact: true })).toHaveValue(`${today}T${start}`)
    await page.getByRole('button', { name: 'Save task' }).click()
    await expect(page.getByText('Task saved.')).toBeVisible()
  }
})
