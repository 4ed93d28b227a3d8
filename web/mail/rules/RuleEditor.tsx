/*
 * Renders one mail rule as a form of controlled inputs: its switches, name and match mode, and one
 * line for each condition and action. Nothing here keeps state. An edit in a line builds a whole
 * new condition or action, RuleEditor puts it into a copy of the array, and the parent gets that
 * array as a partial change of the rule. The arrays in the props are never altered, so an edit
 * shows only after the parent has merged it and rendered again. Server extensions limit which
 * actions can be picked, and folder rights limit the destinations.
 */
import type { MailRule, RuleAction, RuleCondition } from '../../../shared/mail/mail-rules.ts'
import type { MailFolder } from '../../api/source.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { folderOptions } from '../folder-options.tsx'
import { flattenMailboxTree } from '../mailboxes.ts'
import { isSupported, MAX_ACTIONS, MAX_CONDITIONS, NEW_CONDITION } from './rule-set-edit.ts'

// The rule, condition or action below a removed one takes its place. The keys replace its "Remove" button, so that people
// who click or press Enter twice don't remove that one, too.

interface RuleEditorProps {
  rule: MailRule
  number: number
  /**
   * Equal to `number` for the last rule, which disables its down button.
   */
  ruleCount: number
  /** The Sieve extensions that the mail server supports. */
  extensions: string[]
  folders: MailFolder[]
  /**
   * Gets only the properties that changed, for example `{ stop: false }`. The parent merges them
   * into the rule, so a property that is left out keeps its value.
   */
  onChange(changes: Partial<MailRule>): void
  /**
   * -1 swaps the rule with the one above, 1 with the one below. The buttons at both ends of the
   * list are disabled, so the receiver doesn't check the range.
   */
  onMove(step: -1 | 1): void
  onRemove(): void
}

/**
 * The order of the keys is the order of the options. Because of the Record type, a field without a
 * label here doesn't compile.
 */
const FIELDS: Record<RuleCondition['field'], string> = { from: 'Sender', to: 'To', cc: 'Cc', subject: 'Subject' }
/**
 * One option covers two properties of a condition, `operator` and `not`. The select uses the index
 * in this array as its value, but that index never gets into a rule, so the entries can be
 * reordered.
 */
const COMPARISONS: (Pick<RuleCondition, 'operator' | 'not'> & { label: string })[] = [
  { label: 'contains', operator: 'contains', not: false },
  { label: 'does not contain', operator: 'contains', not: true },
  { label: 'is exactly', operator: 'is', not: false },
  { label: 'is not', operator: 'is', not: true },
]
/**
 * Also sets the order of the menu. What an action needs from the server is kept in
 * REQUIRED_EXTENSIONS, so a new action type needs an entry in both.
 */
const ACTIONS: Record<RuleAction['type'], string> = {
  star: 'Star message',
  read: 'Mark as read',
  move: 'Move to folder',
  copy: 'Also deliver to folder / label',
  keep: 'Keep in inbox',
  discard: 'Discard incoming message',
}

export function RuleEditor(props: RuleEditorProps) {
  const { rule, number, ruleCount, extensions, folders, onChange, onMove, onRemove } = props
  const { conditions, actions } = rule
  const name = `Rule ${number}`
  return (
    <section className="mail-rule" aria-label={name}>
      <header>
        <span className="mail-rule-number">{number}</span>
        <CheckField
          label="Enabled"
          checked={rule.enabled}
          onChange={({ target }) => onChange({ enabled: target.checked })}
        />
        <IconButton
          name="chevron-up"
          label={`Move rule ${number} up`}
          disabled={number === 1}
          onClick={() => onMove(-1)}
        />
        <IconButton
          name="chevron-down"
          label={`Move rule ${number} down`}
          disabled={number === ruleCount}
          onClick={() => onMove(1)}
        />
        <IconButton key={ruleCount} name="trash-2" label={`Remove rule ${number}`} onClick={onRemove} />
      </header>
      <div className="mail-rule-head">
        <Field label="Rule name">
          <input
            type="text"
            aria-label={`${name} name`}
            value={rule.name}
            onChange={({ target }) => onChange({ name: target.value })}
          />
        </Field>
        <Field label="Match">
          <select
            aria-label={`${name} match`}
            value={rule.match}
            onChange={({ target }) => onChange({ match: target.value === 'any' ? 'any' : 'all' })}
          >
            <option value="all">All conditions</option>
            <option value="any">Any condition</option>
          </select>
        </Field>
      </div>
      {conditions.map((condition, index) => (
        <ConditionLine
          // biome-ignore lint/suspicious/noArrayIndexKey: conditions have no id, and no state of their own
          key={index}
          condition={condition}
          number={index + 1}
          lineCount={conditions.length}
          onChange={(changed) => onChange({ conditions: conditions.with(index, changed) })}
          onRemove={conditions.length > 1 ? () => onChange({ conditions: conditions.toSpliced(index, 1) }) : undefined}
        />
      ))}
      <button
        type="button"
        className="link"
        disabled={conditions.length >= MAX_CONDITIONS}
        onClick={() => onChange({ conditions: [...conditions, NEW_CONDITION] })}
      >
        Add condition
      </button>
      <h4>Then</h4>
      {actions.map((action, index) => (
        <ActionLine
          // biome-ignore lint/suspicious/noArrayIndexKey: actions have no id, and no state of their own
          key={index}
          action={action}
          number={index + 1}
          lineCount={actions.length}
          extensions={extensions}
          folders={folders}
          onChange={(changed) => onChange({ actions: actions.with(index, changed) })}
          onRemove={actions.length > 1 ? () => onChange({ actions: actions.toSpliced(index, 1) }) : undefined}
        />
      ))}
      {actions.some(({ type }) => type === 'discard') && (
        <p className="note">
          Matching incoming messages will be discarded, without a copy in Trash. Existing mail is unaffected.
        </p>
      )}
      <button
        type="button"
        className="link"
        disabled={actions.length >= MAX_ACTIONS}
        onClick={() => onChange({ actions: [...actions, { type: 'keep' }] })}
      >
        Add action
      </button>
      <CheckField
        label="Stop after this rule matches"
        checked={rule.stop}
        onChange={({ target }) => onChange({ stop: target.checked })}
      />
    </section>
  )
}

interface LineProps {
  number: number
  /**
   * Serves as the key of the remove button, so it must be the length of the array that the line
   * belongs to.
   */
  lineCount: number
  /** Undefined for the last remaining one. */
  onRemove?(): void
}

interface ConditionLineProps extends LineProps {
  condition: RuleCondition
  onChange(condition: RuleCondition): void
}

/**
 * Each control spreads the condition and overrides its own part, so the other parts survive an
 * edit. The value goes up exactly as typed. Trailing spaces are trimmed later, in programOf,
 * because trimming here would make it impossible to type a space between two words.
 */
function ConditionLine({ condition, number, lineCount, onChange, onRemove }: ConditionLineProps) {
  const { field, operator, not, value } = condition
  const name = `Condition ${number}`
  return (
    <div className="mail-rule-line">
      <select
        aria-label={`${name} field`}
        value={field}
        onChange={({ target }) => onChange({ ...condition, field: target.value as RuleCondition['field'] })}
      >
        {Object.entries(FIELDS).map(([key, label]) => (
          <option key={key} value={key}>
            {label}
          </option>
        ))}
      </select>
      <select
        aria-label={`${name} comparison`}
        value={COMPARISONS.findIndex((one) => one.operator === operator && one.not === not)}
        onChange={({ target }) => {
          // Drops the label, which isn't part of a condition. Option 1, for example, leaves `{
          // operator: 'contains', not: true }` to be merged. The `!` holds because the option
          // values are the indexes of this array.
          const { label: _, ...comparison } = COMPARISONS[Number(target.value)]!
          onChange({ ...condition, ...comparison })
        }}
      >
        {COMPARISONS.map(({ label }, index) => (
          <option key={label} value={index}>
            {label}
          </option>
        ))}
      </select>
      <input
        type="text"
        aria-label={`${name} value`}
        value={value}
        onChange={({ target }) => onChange({ ...condition, value: target.value })}
      />
      <IconButton
        key={lineCount}
        name="x"
        label={`Remove condition ${number}`}
        disabled={!onRemove}
        onClick={onRemove}
      />
    </div>
  )
}

interface ActionLineProps extends LineProps {
  action: RuleAction
  /**
   * Actions that need an extension missing from this list stay in the menu, but can't be chosen.
   */
  extensions: string[]
  folders: MailFolder[]
  onChange(action: RuleAction): void
}

/**
 * The destination select appears only for actions with a `mailboxId`. If that folder is gone or
 * can't take mail, an extra option carries its id. Without it, the select would have no option for
 * its value, and the browser could show a folder that the rule doesn't use.
 */
function ActionLine({ action, number, lineCount, extensions, folders, onChange, onRemove }: ActionLineProps) {
  // Builds the action from scratch instead of spreading the old one, so that no `mailboxId` stays
  // behind when 'move' becomes 'star'. Changing between 'move' and 'copy' also starts again at the
  // first usable folder.
  const choose = (type: RuleAction['type']) =>
    onChange(type === 'move' || type === 'copy' ? { type, mailboxId: firstDestination(folders) } : { type })
  return (
    <div className="mail-rule-line actions">
      <select
        aria-label={`Action ${number}`}
        value={action.type}
        onChange={({ target }) => choose(target.value as RuleAction['type'])}
      >
        {(Object.keys(ACTIONS) as RuleAction['type'][]).map((type) => (
          <option key={type} value={type} disabled={!isSupported(type, extensions)}>
            {ACTIONS[type]}
          </option>
        ))}
      </select>
      {'mailboxId' in action && (
        <select
          aria-label={`Action ${number} destination`}
          value={action.mailboxId}
          onChange={({ target }) => onChange({ ...action, mailboxId: target.value })}
        >
          {!folders.some((folder) => folder.id === action.mailboxId && canReceiveMail(folder)) && (
            <option value={action.mailboxId}>Choose an available folder</option>
          )}
          {folderOptions(folders, canReceiveMail)}
        </select>
      )}
      <IconButton key={lineCount} name="x" label={`Remove action ${number}`} disabled={!onRemove} onClick={onRemove} />
    </div>
  )
}

/** The first folder in the list. */
function firstDestination(folders: MailFolder[]): string {
  // Follows the order of the flattened tree and skips folders that can't receive mail. If none
  // qualifies, the action is still created, and its line shows "Choose an available folder".
  return flattenMailboxTree(folders).find(({ box }) => canReceiveMail(box))?.box.id ?? ''
}

/**
 * Missing rights count as no permission, because only an explicit `true` passes. The default
 * destination and the menu share this check, or the default could be a folder that the menu leaves
 * out.
 */
function canReceiveMail({ virtual, myRights }: MailFolder): boolean {
  return !virtual && myRights?.mayAddItems === true
}
