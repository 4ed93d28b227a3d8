import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { RuleSetList, RuleSetResult } from '../../../shared/mail/mail-rules.ts'
import { SIEVE } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { guardedWrite } from '../../jmap/guarded-write.ts'
import { type Operation, OperationJournal } from '../../jmap/operation-journal.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { revisionOf } from '../../lib/revision.ts'
import {
  checkRuleChange,
  findWrittenScript,
  hasProgram,
  isRuleChange,
  isRuleChangeApplied,
  type RuleChange,
  ruleChangeCall,
} from './rule-changes.ts'
import { permissionFailure, RuleSets, rulesChanged } from './rule-sets.ts'

const MAX_OPERATIONS = 30
const ERROR_PROPERTIES = ['notCreated', 'notUpdated', 'notDestroyed']
/** Error codes that prove that the mail server has changed nothing. */
const UNAPPLIED_CODES = ['RULES_CHANGED', 'RULE_REJECTED', 'RULE_PERMISSION']
const UNCERTAIN = 'RULE_SAVE_UNCERTAIN'

/** A validated change, ready to be sent or repeated. */
interface Plan {
  change: RuleChange
  before: RuleSetList
  call: JsonObject
  /** The hash of the uploaded script. */
  sourceHash?: string
}

/** Stored per sign-in, since each request creates its own service. */
const getJournal = perSignIn(
  () =>
    new OperationJournal<Plan, RuleSetResult>({
      maxOperations: MAX_OPERATIONS,
      full: () => new Failure(429, 'RULE_OPERATION_LIMIT', 'Wait before making more rule changes.'),
      contentChanged: () =>
        new Failure(409, 'RULE_OPERATION_CHANGED', 'A pending action cannot be changed. Check its result first.'),
      // These failures are temporary: the server is busy or down, or the sign-in has expired.
      isFinal: ({ status, code }) => status < 500 && status !== 401 && status !== 429 && code !== UNCERTAIN,
    }),
)

/** Creates, changes, activates and deletes rule sets. A repeated request is only carried out once. */
export class MailRules {
  readonly sets: RuleSets

  constructor(connection: JmapConnection, accountId: unknown) {
    this.sets = new RuleSets(connection, accountId)
  }

  async save(action: unknown): Promise<RuleSetResult> {
    this.sets.checkWritable()
    if (!isRuleChange(action))
      throw new Failure(400, 'INVALID_RULE_ACTION', 'Choose a rule action and reload its current state.')
    const { connection, account } = this.sets.mail
    return getJournal(connection.session).run(action.operationId, [account.id, action], (operation) =>
      this.#attempt(action, operation),
    )
  }

  async #attempt(action: RuleChange, operation: Operation<Plan>): Promise<RuleSetResult> {
    try {
      if (operation.plan) {
        // An earlier attempt may have reached the mail server, so check that first.
        const list = await this.sets.inspect()
        if (await this.#isApplied(operation.plan, list)) return { ...list, unchanged: true }
        if (list.revision !== operation.plan.before.revision) throw rulesChanged()
      }
      operation.plan ??= await this.#prepare(action)
      return await this.#apply(operation.plan)
    } catch (error) {
      const isCertain = error instanceof Failure && (error.status === 401 || UNAPPLIED_CODES.includes(error.code))
      throw operation.plan && !isCertain ? uncertain() : error
    }
  }

  async #prepare(action: RuleChange): Promise<Plan> {
    const before = await this.sets.inspect()
    checkRuleChange(action, before)
    // The scripts are left out, since they are long and the plan is kept after the request.
    const { model: _, source: __, ...change } = action as RuleChange & { model?: unknown; source?: unknown }
    if (hasProgram(action)) {
      const readReplaced = async () =>
        action.kind === 'update' ? (await this.sets.read(action.id, before)).model : null
      const { source, blobId } = await this.sets.validate(action, readReplaced)
      return { change, before, call: ruleChangeCall(action, before, blobId), sourceHash: revisionOf(source) }
    }
    // The saved script may no longer be allowed or possible.
    if (action.kind === 'activate')
      await this.sets.program({ source: (await this.sets.read(action.id, before)).source })
    return { change, before, call: ruleChangeCall(action, before) }
  }

  async #apply(plan: Plan): Promise<RuleSetList> {
    const { connection, account } = this.sets.mail
    const call = { method: 'SieveScript/set', accountId: account.id, args: plan.call, using: [SIEVE], callId: 'rules' }
    const response = await guardedWrite(connection, call, {
      changed: rulesChanged,
      noResponse: uncertain,
      methodError: permissionFailure,
    })
    if (ERROR_PROPERTIES.some((property) => isObject(response[property]) && Object.keys(response[property]).length > 0))
      throw new Failure(
        409,
        'RULE_REJECTED',
        'The server rejected this change. Reload the rule sets and review permissions, limits and script errors.',
      )
    try {
      const after = await this.sets.inspect()
      if (await this.#isApplied(plan, after)) return after
    } catch (error) {
      if (error instanceof Failure && error.status === 401) throw error
    }
    // The mail server has accepted the change, even if the list now differs.
    throw uncertain()
  }

  /** Whether a list contains the result of a change, including the exact text of the script. */
  async #isApplied({ change, before, sourceHash }: Plan, list: RuleSetList): Promise<boolean> {
    if (!isRuleChangeApplied(change, before.items, list.items)) return false
    if (!sourceHash) return true
    const script = findWrittenScript(change, before.items, list.items)
    return script !== undefined && revisionOf((await this.sets.read(script.id, list)).source) === sourceHash
  }
}

function uncertain(): Failure {
  return new Failure(409, UNCERTAIN, 'The change could not be confirmed. Retry this exact action to check its result.')
}
