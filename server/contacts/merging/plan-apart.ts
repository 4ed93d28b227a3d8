import { runInThread, ThreadError } from '../../lib/run-in-thread.ts'
import { contactFingerprint } from '../cards/fingerprint.ts'
import { contactMergePlan, type MergePlan, mergeTooLarge } from './merge-plan.ts'
import type { MergeInput, NamedRecoveryPlan, namedRecoveryPlan } from './recovery-plan.ts'

const REVIEW = new URL(import.meta.url)
const RECOVERY = new URL('./recovery-plan.ts', import.meta.url)
const LIMITS = { queue: 'contact merges', maxMemoryMb: 256 }

interface ReviewedPlan {
  plan: Pick<MergePlan, 'keeperId' | 'desired' | 'conflicts' | 'complete'>
  /** Names all that was reviewed. */
  reviewHash: string
}

/** Plans a merge in a thread, as contacts that are as large as they may be would keep everybody else waiting. */
export function reviewApart(input: MergeInput): Promise<ReviewedPlan> {
  return apart(() => runInThread<typeof review>(REVIEW, 'review', [input], LIMITS))
}

/** The same for all that is noted of it before it begins. */
export function recoveryPlanApart(input: MergeInput): Promise<NamedRecoveryPlan> {
  return apart(() => runInThread<typeof namedRecoveryPlan>(RECOVERY, 'namedRecoveryPlan', [input], LIMITS))
}

export function review(input: MergeInput): ReviewedPlan {
  const { keeperId, desired, conflicts, complete } = contactMergePlan(input.cards, input.keeperId, input.choices)
  const reviewHash = contactFingerprint({ input, desired })
  return { plan: { keeperId, desired, conflicts, complete }, reviewHash }
}

async function apart<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw error instanceof ThreadError ? mergeTooLarge() : error
  }
}
