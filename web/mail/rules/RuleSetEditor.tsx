/*
 * Renders the rule set that is open in the rule dialog, either as a list of visual rules or as a
 * Sieve script, with buttons to activate, deactivate or delete it. The data comes from the model
 * of useRuleSets, and edits go back through `model.edit` as partial changes of the set. Rules
 * turns the change of a single rule into a new array of rules. Activation and deletion aren't sent
 * from here: their buttons only raise a question that the user has to confirm.
 */
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import type { MailRule, RuleSetList } from '../../../shared/mail/mail-rules.ts'
import { Field } from '../../ui/Field.tsx'
import { useMail } from '../use-mail.ts'
import { RuleEditor } from './RuleEditor.tsx'
import { MAX_RULES, NEW_RULE, type RuleSetEdit } from './rule-set-edit.ts'
import type { RuleSetsModel } from './use-rule-sets.ts'

interface RuleSetEditorProps {
  model: RuleSetsModel
  set: RuleSetEdit
  list: RuleSetList
}

/**
 * Typing in the script sets `model` to null, because the visual rules no longer describe the text.
 * The link back to the visual builder needs that model, so it disappears with the first change.
 * The way from rules to script goes through `validate(true)`, which returns the Sieve text for
 * them.
 */
export function RuleSetEditor({ model, set, list }: RuleSetEditorProps) {
  // `locked` is temporary, while a task runs or an outcome is unknown. `editable` depends on the
  // set and the connection. Either can disable the whole fieldset. The activation buttons stand
  // outside it and have their own checks.
  const { locked, editable } = model
  return (
    <section className="rule-set" aria-label="Rule set">
      {set.reserved && (
        <p className="note">
          This script belongs to Automatic replies. Use that setting to edit or enable it. Activating another rule set
          will replace it.
        </p>
      )}
      {!list.advanced && (
        <p className="note">
          This connection permits visual rules only. Advanced scripts can redirect mail or send replies and need
          unrestricted sending.
        </p>
      )}
      <fieldset disabled={locked || !editable}>
        <Field label="Rule-set name">
          <input
            type="text"
            // biome-ignore lint/a11y/noAutofocus: a new rule set needs a name first
            autoFocus={!set.id}
            value={set.name}
            onChange={({ target }) => model.edit({ name: target.value })}
          />
        </Field>
        <div className="rule-set-mode">
          <strong>{set.mode === 'visual' ? 'Visual builder' : 'Advanced Sieve'}</strong>
          {set.mode === 'visual' && list.advanced && (
            <button type="button" className="link" onClick={() => model.validate(true)}>
              Open advanced editor
            </button>
          )}
          {set.mode === 'advanced' && set.model && (
            <button type="button" className="link" onClick={() => model.edit({ mode: 'visual' })}>
              Use visual builder
            </button>
          )}
        </div>
        {set.mode === 'visual' ? (
          <Rules
            rules={set.model?.rules ?? []}
            extensions={list.extensions}
            onChange={(rules) => model.edit({ model: { version: 1, rules } })}
          />
        ) : (
          <Field label="Script">
            <textarea
              aria-label="Sieve script"
              className="sieve-script"
              rows={18}
              spellCheck={false}
              value={set.source}
              onChange={({ target }) => model.edit({ source: target.value, model: null })}
            />
          </Field>
        )}
      </fieldset>
      {set.mode === 'advanced' && (
        <details>
          <summary>Supported Sieve extensions</summary>
          <p className="note">{list.extensions.join(', ') || 'Not advertised'}</p>
        </details>
      )}
      {set.id && !set.reserved && <Activation model={model} set={set} list={list} />}
    </section>
  )
}

/**
 * An active set has to be deactivated before it can be deleted. Activating a set without a visual
 * model needs a connection that permits advanced scripts, but deactivating it doesn't.
 */
function Activation({ model, set, list }: RuleSetEditorProps) {
  // Unsaved edits block these actions because their requests carry the id and revision of the set,
  // not its content. The server would act on the stored version instead of the one on screen.
  const disabled = model.locked || model.form.changed || !list.writable
  return (
    <div className="button-row">
      {set.active ? (
        <button type="button" disabled={disabled} onClick={() => model.setConfirmation('deactivate')}>
          Deactivate
        </button>
      ) : (
        <button
          type="button"
          disabled={disabled || !(list.advanced || set.model)}
          onClick={() => model.setConfirmation('activate')}
        >
          Activate rule set
        </button>
      )}
      <button
        type="button"
        className="danger"
        disabled={disabled || set.active}
        onClick={() => model.setConfirmation('delete')}
      >
        Delete rule set
      </button>
      {model.form.changed && <small className="note">Save or discard edits before changing activation.</small>}
    </div>
  )
}

interface RulesProps {
  rules: MailRule[]
  extensions: string[]
  onChange(rules: MailRule[]): void
}

/**
 * Keys are indexes, so a moved rule doesn't take its DOM element along: the two list items
 * exchange their content instead. This is why `move` has to set the focus itself.
 */
function Rules({ rules, extensions, onChange }: RulesProps) {
  const list = useRef<HTMLOListElement>(null)
  const folders = useMail((mail) => mail.mailboxes)
  // Swaps two neighbours. Both are read from the original `rules`, so the first `with` doesn't
  // affect the second: moving C up in A, B, C calls move(2, 1) and gives A, C, B. flushSync
  // renders the new order before the focus is set.
  const move = (from: number, to: number) => {
    flushSync(() => onChange(rules.with(to, rules[from]!).with(from, rules[to]!)))
    // Keep the focus on the same button, so that pressing it again moves the rule further.
    const button = (name: string) =>
      list.current?.children[to]?.querySelector<HTMLElement>(`[data-action="${name}"]:enabled`)
    const [sameDirection, oppositeDirection] =
      to < from ? ['chevron-up', 'chevron-down'] : ['chevron-down', 'chevron-up']
    // At either end of the list, the button for the same direction is disabled and can't take the
    // focus. A rule that moves from second to first place therefore gets the focus on its down
    // button.
    const next = button(sameDirection) ?? button(oppositeDirection)
    next?.focus()
  }
  return (
    <>
      <ol ref={list} className="rule-list">
        {rules.map((rule, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: rules have no id, and no state of their own
          <li key={index}>
            <RuleEditor
              rule={rule}
              number={index + 1}
              ruleCount={rules.length}
              extensions={extensions}
              folders={folders}
              onChange={(changes) => onChange(rules.with(index, { ...rule, ...changes }))}
              onMove={(step) => move(index, index + step)}
              onRemove={() => onChange(rules.toSpliced(index, 1))}
            />
          </li>
        ))}
      </ol>
      {rules.length === 0 && <p className="note">An empty rule set leaves incoming mail unchanged.</p>}
      <div className="button-row">
        <button type="button" disabled={rules.length >= MAX_RULES} onClick={() => onChange([...rules, NEW_RULE])}>
          Add rule
        </button>
      </div>
    </>
  )
}
