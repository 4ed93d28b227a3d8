/*
 * Runs `MergeRun` and `mergeOptions` against a scripted API and compares which requests were sent
 * and which actions are offered at each stage. `testRun` queues the outcomes, and each simulated
 * write or status check takes the next one.
 */
import { expect, test } from 'vitest'
import type { MergePhase, MergeReview, MergeStepView, MergeView } from '../../../shared/contacts/contact-merges.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { MergeRun, mergeOptions } from './merge-run.ts'

type Members = NonNullable<ContactsSource['merge']>

const selection = ['a', 'b'].map((id) => ({ id, name: id }) as ContactSummary)

/** Each request returns the next phase. An error means that the response was lost. */
function testRun(...outcomes: (MergePhase | Error)[]) {
  // Grows with each successful response, because `#runSteps` stops if a step returns the revision
  // it was given.
  let revision = 0
  const sent: string[] = []
  const respond = (call: string) => async () => {
    // Recorded before the outcome is looked at, so a request with a lost response still counts as
    // sent.
    sent.push(call)
    const next = outcomes.shift() ?? 'complete'
    if (next instanceof Error) throw next
    return { id: 'm', revision: String(revision++), phase: next, notice: '', steps: [] as MergeStepView[] } as MergeView
  }
  const members = {
    // The two reviews only read, so they neither take an outcome from the queue nor appear in
    // `sent`.
    review: async () => ({ reviewHash: 'h', complete: true }) as MergeReview,
    prepare: respond('prepare'),
    step: respond('step'),
    check: respond('check'),
    removalReview: async () => ({ id: 'm', revision: '0', reviewHash: 'h' }),
    approveRemoval: respond('remove'),
  } as unknown as Members
  const run = new MergeRun(members, 'a', selection)
  // Lists the actions in the order of the object that `mergeOptions` returns, which the expected
  // arrays have to follow.
  const availableActions = () => {
    const options = mergeOptions(run.state, true)
    return (Object.keys(options) as (keyof typeof options)[]).filter((key) => options[key])
  }
  return { run, sent, availableActions }
}

test('a merge continues automatically until the removal, which has to be reviewed', async () => {
  // `prepare` takes the first outcome and two steps take the next two, until `updates-confirmed`
  // ends the loop. `removing` answers the approval and `complete` the step after it.
  const { run, sent, availableActions } = testRun('reviewed', 'reviewed', 'updates-confirmed', 'removing', 'complete')
  expect(availableActions()).toEqual(['review'])
  await run.review()
  run.choose('name', 'b')
  expect(availableActions()).toEqual(['review'])
  await run.review()
  expect(availableActions()).toEqual(['review', 'apply'])
  await run.apply()
  expect(sent).toEqual(['prepare', 'step', 'step'])
  expect(availableActions()).toEqual(['reviewRemoval', 'abandon'])
  await run.reviewRemoval()
  expect(availableActions()).toEqual(['remove', 'abandon'])
  await run.remove()
  expect(availableActions()).toEqual(['forget'])
})

test.each([
  ['a lost response', new Error('Lost'), []],
  ['an unconfirmed write', 'pending', ['abandon']],
] as const)('after %s nothing is sent until the status was checked', async (_, outcome, actions) => {
  const { run, sent, availableActions } = testRun('reviewed', outcome, 'reviewed')
  await run.review()
  await run.apply()
  expect(availableActions()).toEqual(actions)
  await run.check('m')
  expect(sent).toEqual(['prepare', 'step', 'check'])
  expect(availableActions()).toEqual(['continue', 'abandon'])
})

test('the status also has to be checked if the response was lost while pausing', async () => {
  const { run, availableActions } = testRun(new Error('Lost'))
  await run.review()
  const applied = run.apply()
  // Pauses before `apply` has settled. The failure still has to mark the run as uncertain, which
  // leaves no action available.
  run.task.pause()
  await applied
  expect(availableActions()).toEqual([])
})
