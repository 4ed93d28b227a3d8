/*
 * Holds the state of a merge in the browser and sends its requests one at a time, while the server
 * stores the merge and its steps. The usual path is `review`, then `apply`, which prepares the
 * merge and sends the updates, then `reviewRemoval` and `remove`. `mergeOptions` derives from the
 * state which of these may be called, and the methods largely rely on that. Writes go through
 * `#runWrite`, which sets `uncertain` if one fails; `check` then fetches the real status and
 * clears it.
 */
import type {
  MergeChoices,
  MergePhase,
  MergeReview,
  MergeView,
  RemovalReview,
} from '../../../shared/contacts/contact-merges.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { downloadBlob } from '../../lib/start-download.ts'
import { Store } from '../../lib/store.ts'
import { Task } from '../../lib/task.ts'

interface MergeState {
  /** The contact that is kept. */
  keeperId: string
  /**
   * Maps the key of each conflict to the id of the contact whose value is used.
   */
  choices: MergeChoices
  review?: MergeReview
  /** Whether the review is outdated because choices were changed. */
  choicesChanged: boolean
  merge?: MergeView
  history?: MergeView[]
  removal?: RemovalReview
  /** Whether the response to a change was lost. If so, the status of the merge has to be checked first. */
  uncertain: boolean
  status: string
}

type MergeApi = NonNullable<ContactsSource['merge']>

/**
 * The actions that are currently available. A merge can only continue if the result of its last write is known, because
 * nothing is ever sent twice. Otherwise it can be abandoned.
 */
export function mergeOptions(
  { review, choicesChanged, merge, removal, uncertain }: MergeState,
  writable: boolean,
): Record<'review' | 'apply' | 'continue' | 'reviewRemoval' | 'remove' | 'abandon' | 'forget', boolean> {
  // `uncertain` means that this client got no answer, `pending` that the server itself couldn't
  // confirm a write. Both block further writes, but a `pending` merge can still be abandoned,
  // whereas an uncertain one has to be checked first.
  const isSettled = !uncertain && merge?.phase !== 'pending'
  const canWrite = writable && isSettled
  const isIn = (...phases: MergePhase[]) => merge !== undefined && phases.includes(merge.phase)
  const isFinished = isIn('complete', 'abandoned')
  const nextStep = merge?.steps.find(({ status }) => status !== 'confirmed')
  // Also true if no step is left, because undefined differs from 'update'. If an update is still
  // open in the `removing` phase, this is false and `continue` is offered. If a destroy step is
  // next, the duplicates have to be reviewed again instead.
  const hasRemovals = isIn('updates-confirmed', 'removing') && nextStep?.kind !== 'update'
  return {
    review: canWrite && !merge,
    apply: canWrite && !merge && review?.complete === true && !choicesChanged,
    continue: canWrite && (isIn('reviewed') || (isIn('removing') && !hasRemovals)),
    reviewRemoval: canWrite && hasRemovals && !removal,
    remove: canWrite && hasRemovals && removal !== undefined,
    abandon: writable && !uncertain && merge !== undefined && !isFinished,
    forget: canWrite && isFinished,
  }
}

/** Merges contacts step by step. The progress is stored on the server. */
export class MergeRun extends Store<MergeState> {
  readonly task = new Task()
  /** Whether contacts may have changed since the dialog was opened. */
  changed = false
  /** Replaced after signing in again. */
  api: MergeApi
  readonly #accountId: string
  readonly #ids: string[]

  constructor(api: MergeApi, accountId: string, selection: ContactSummary[]) {
    // The first selected contact is kept unless the user picks another. An empty selection gives
    // an empty id.
    super({ keeperId: selection[0]?.id ?? '', choices: {}, choicesChanged: false, uncertain: false, status: '' })
    this.api = api
    this.#accountId = accountId
    this.#ids = selection.map(({ id }) => id)
  }

  keep(keeperId: string): void {
    // Conflicts and choices belong to a review for the previous keeper, so both are discarded.
    // Without a review nothing can be outdated, hence `choicesChanged` is false.
    this.set({ keeperId, choices: {}, review: undefined, choicesChanged: false })
  }

  choose(key: string, contactId: string): void {
    // The old review stays visible, but its `reviewHash` belongs to the earlier choices, so
    // `mergeOptions` blocks `apply` until a new review arrives.
    this.set({ choices: { ...this.state.choices, [key]: contactId }, choicesChanged: true })
  }

  openHistory = () =>
    this.#run(async (signal) => {
      const history = await this.api.history(this.#accountId, signal)
      // Runs only after the list has loaded. If the request fails, the current merge and
      // `uncertain` stay as they were.
      this.set({ history, merge: undefined, review: undefined, removal: undefined, uncertain: false, status: '' })
    })

  review = () =>
    this.#run(async (signal) => {
      const review = await this.api.review(this.#accountId, this.#selection(), signal)
      this.set({ review, choicesChanged: false, history: undefined })
    })

  apply = () =>
    this.#runWrite(async (stop) => {
      const { review } = this.state
      if (!review) return
      // Doesn't get the abort signal, unlike the reviews. A cancelled write would leave its result
      // unknown, so `stop` is only looked at between steps.
      const merge = await this.api.prepare(this.#accountId, this.#selection(), review.reviewHash)
      // Stored before the first step is sent, so a failing step leaves a merge whose id can be
      // passed to `check`.
      this.set({ merge, review: undefined, status: '' })
      await this.#runSteps(merge, stop)
    })

  /** Reads the status of a merge. */
  check = (id: string) =>
    this.#run(async () => {
      // Not a write, so a failure leaves `uncertain` unchanged. Success discards `removal`, and
      // the duplicates have to be reviewed again for the fresh status.
      const merge = await this.api.check(this.#accountId, id)
      this.changed = true
      this.set({ merge, history: undefined, removal: undefined, uncertain: false, status: '' })
    })

  continue = () => this.#runWrite((stop) => this.#runSteps(this.state.merge, stop))

  reviewRemoval = () =>
    this.#run(async (signal) => {
      // The assertion holds because `mergeOptions` offers this action only if a merge exists.
      const removal = await this.api.removalReview(this.#accountId, this.state.merge!.id, signal)
      this.set({ removal, status: '' })
    })

  remove = () =>
    this.#runWrite(async (stop) => {
      const { removal } = this.state
      if (!removal) return
      const merge = await this.api.approveRemoval(this.#accountId, removal)
      this.set({ merge, removal: undefined })
      await this.#runSteps(merge, stop)
    })

  abandon = () =>
    this.#runWrite(async () => this.set({ merge: await this.api.abandon(this.#accountId, this.state.merge!) }))

  forget = () =>
    this.#runWrite(async () => {
      await this.api.forget(this.#accountId, this.state.merge!)
      this.set({ merge: undefined, history: await this.api.history(this.#accountId) })
    })

  download = () =>
    this.#run(async () => {
      const { name, text, count } = await this.api.backup(this.#accountId, this.state.merge!.id)
      downloadBlob(name, new Blob([text], { type: 'application/json' }))
      const advice = 'Save the download to keep a recovery copy, including affected groups and related contacts.'
      this.set({ status: `Prepared ${count} original records. ${advice}` })
    })

  /** Sends the steps one by one until the phase changes or a step isn't confirmed. */
  async #runSteps(initialMerge: MergeView | undefined, stop: AbortSignal): Promise<void> {
    const phase = initialMerge?.phase
    let merge = initialMerge
    // Compares with the phase at the start, so the updates of a `reviewed` merge end at
    // `updates-confirmed` and never run on into the removal.
    while (merge && merge.phase === phase && (phase === 'reviewed' || phase === 'removing')) {
      if (stop.aborted) {
        this.set({ status: 'Paused after the current request. Confirmed changes are saved in merge history.' })
        return
      }
      const { revision } = merge
      merge = await this.api.step(this.#accountId, merge)
      this.set({ merge })
      // An unchanged revision means that the step brought no progress. Without this return, the
      // loop would send the same step again.
      if (merge.revision === revision) {
        this.set({ status: merge.notice || 'Status refreshed. Review it before continuing.' })
        return
      }
    }
  }

  #selection() {
    const { keeperId, choices } = this.state
    return { ids: this.#ids, keeperId, choices }
  }

  #run(action: (signal: AbortSignal) => Promise<void>): Promise<boolean> {
    return this.task.run(action, 'This operation could not finish.')
  }

  async #runWrite(action: (stop: AbortSignal) => Promise<void>): Promise<void> {
    // A second click during a running task is ignored before any state changes.
    if (this.task.state.busy) return
    // Set before the request, because contacts may have changed on the server even if the response
    // never arrives.
    this.changed = true
    await this.#run(async (stop) => {
      try {
        await action(stop)
      } catch (error) {
        // Applies to each error of a write, as the client can't tell whether the server carried it
        // out. Rethrown so that `task` still learns of the failure.
        this.set({ uncertain: true, removal: undefined })
        throw error
      }
    })
  }
}
