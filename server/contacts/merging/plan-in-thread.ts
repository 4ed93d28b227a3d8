import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { contactMergePlan, type MergePlan, mergeTooLarge } from './merge-plan.ts'
import type { HashedRecoveryPlan, hashedRecoveryPlan, MergeInput } from './recovery-plan.ts'

const REVIEW_MODULE = new URL(import.meta.url)
const RECOVERY_MODULE = new URL('./recovery-plan.ts', import.meta.url)
const LIMITS = { queue: 'contact merges', maxMemoryMb: 256 }

interface ReviewedPlan {
  plan: Pick<MergePlan, 'keeperId' | 'desired' | 'conflicts' | 'complete'>
  /** A hash of everything that the user has reviewed. */
  reviewHash: string
}

/** Plans a merge for the review. Large contacts would block the server, so this runs in a thread. */
export function planReviewInThread(input: MergeInput): Promise<ReviewedPlan> {
  return runPlanner(() => runInThread<typeof review>(REVIEW_MODULE, 'review', [input], LIMITS))
}

/** Plans the steps of a merge, which are stored before it starts. */
export function planRecoveryInThread(input: MergeInput): Promise<HashedRecoveryPlan> {
  return runPlanner(() =>
    runInThread<typeof hashedRecoveryPlan>(RECOVERY_MODULE, 'hashedRecoveryPlan', [input], LIMITS),
  )
}

export function review(input: MergeInput): ReviewedPlan {
  const { keeperId, desired, conflicts, complete } = contactMergePlan(input.cards, input.keeperId, input.choices)
  const reviewHash = contactFingerprint({ input, desired })
  return { plan: { keeperId, desired, conflicts, complete }, reviewHash }
}

async function runPlanner<T>(plan: () => Promise<T>): Promise<T> {
  try {
    return await plan()
  } catch (error) {
    throw error instanceof ThreadError ? mergeTooLarge() : error
  }
}
