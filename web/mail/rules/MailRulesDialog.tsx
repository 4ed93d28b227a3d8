/*
 * Shows the rule sets of the mail server and lets people choose, edit and save one. The components
 * here keep no state: they read the model of `useRuleSets` and call its methods, and the changed
 * model renders them again. The body shows the editor once both a set and the list exist. The
 * footer shows either a question or the usual buttons.
 */
import type { RuleSetItem } from '../../../shared/mail/mail-rules.ts'
import type { RuleMembers } from '../../api/mail-rules.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { CheckField, Field } from '../../ui/Field.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { RuleSetEditor } from './RuleSetEditor.tsx'
import { activeSet, isReplyScript, questionFor, type RuleSetEdit } from './rule-set-edit.ts'
import { type RuleSetsModel, useRuleSets } from './use-rule-sets.ts'
import './mail-rules.css'

interface MailRulesDialogProps {
  source: RuleMembers
  onClose(): void
}

/** Manages the rule sets that filter incoming mail on the server. */
export function MailRulesDialog({ source, onClose }: MailRulesDialogProps) {
  // Called once here and passed down, so that list, editor and footer work on the same set and the
  // same confirmation.
  const model = useRuleSets(source)
  const { set, list, busy, status, error, pending, form } = model
  // Both ways to close go through the model, which decides when `onClose` runs.
  const close = () => model.leave(onClose)
  // A running task and an unconfirmed request count as unsaved work too. The checkbox in the
  // footer appears only for a changed active set, where `SaveButtons` requires the confirmation.
  // It is hidden while the question about leaving is open.
  return (
    <Dialog
      area="INCOMING MAIL"
      title="Mail rules"
      closeLabel="Close mail rules"
      className="mail-rules"
      busy={busy}
      hasUnsavedWork={busy || form.changed || pending !== undefined}
      onClose={close}
      footer={
        <>
          {error && <Alert>{error}</Alert>}
          <StatusLine>{status}</StatusLine>
          {/* Visible next to the button that needs it, however many rules there are. */}
          {set?.active && form.changed && !form.pendingLeave && (
            <CheckField
              label="Apply these changes immediately to the active rule set"
              disabled={model.locked}
              checked={model.confirmed}
              onChange={({ target }) => model.setConfirmed(target.checked)}
            />
          )}
          <FooterButtons model={model} onClose={close} />
        </>
      }
    >
      <p>Organize new mail before it reaches your inbox.</p>
      <RuleSetChoice model={model} />
      {set && list ? <RuleSetEditor model={model} set={set} list={list} /> : <RuleSetPlaceholder model={model} />}
    </Dialog>
  )
}

function RuleSetChoice({ model }: { model: RuleSetsModel }) {
  const { list, set, busy, locked } = model
  // Empty until the list has loaded. The texts below also check `list`, so that "No rule sets yet"
  // does not appear during loading.
  const items = list?.items ?? []
  // The empty option stands for no set as well as for a new one without an id, and choosing it
  // does nothing. Reloading depends on `busy` alone, so it remains possible when the other
  // controls are locked for another reason. In the last line, 3 sets with a limit of 10 give "3 /
  // 10", and without a limit just "3". Kilobytes are rounded down, so 1500 bytes are shown as 1
  // KB.
  return (
    <section className="rule-sets" aria-label="Rule sets">
      <div className="button-row">
        <button type="button" className="primary" disabled={locked || !list?.writable} onClick={model.create}>
          New rule set
        </button>
        <IconButton name="rotate-cw" label="Reload rule sets" disabled={busy} onClick={model.reload} />
      </div>
      <div className="rule-set-select">
        <Field label="Rule sets">
          <select
            aria-label="Choose rule set"
            value={set?.id ?? ''}
            disabled={locked}
            onChange={({ target }) => target.value && model.open(target.value)}
          >
            <option value="">{set ? 'New rule set' : 'Choose a rule set'}</option>
            {items.map(({ id, name, isActive }) => (
              <option key={id} value={id}>
                {name + (isActive ? ' (active)' : '')}
              </option>
            ))}
          </select>
        </Field>
      </div>
      {items.length > 0 && (
        <ul>
          {items.map((item) => (
            <li key={item.id}>
              <button
                type="button"
                className="rule-set-item"
                aria-current={item.id === set?.id}
                disabled={locked}
                onClick={() => model.open(item.id)}
              >
                <strong>{item.name}</strong>
                <small>{stateOf(item)}</small>
              </button>
            </li>
          ))}
        </ul>
      )}
      {list && items.length === 0 && <p className="note">No rule sets yet. Create one, then activate it when ready.</p>}
      {list && (
        <p className="note rule-set-count">
          {items.length}
          {list.maxScripts !== null && ` / ${list.maxScripts}`} rule sets · {Math.floor(list.maxBytes / 1024)} KB per
          script
        </p>
      )}
    </section>
  )
}

/**
 * An active script for replies gives "Active · Automatic replies".
 */
function stateOf(item: RuleSetItem): string {
  return (item.isActive ? 'Active' : 'Inactive') + (isReplyScript(item) ? ' · Automatic replies' : '')
}

/**
 * Stands in for the editor while no set is open or the list is missing. The statements about the
 * active set and about write access wait for the list, as they would be guesses before.
 */
function RuleSetPlaceholder({ model: { list, busy } }: { model: RuleSetsModel }) {
  const active = activeSet(list?.items ?? [])
  // The script named "vacation" is shown by its purpose. Without an active set the name is
  // undefined, which selects the other sentence below.
  const name = active?.name === 'vacation' ? 'Automatic replies' : active?.name
  return (
    <section className="rule-set-none">
      <h3>{busy ? 'Loading mail rules…' : 'A calmer inbox, on your terms'}</h3>
      <p>Create a rule set for common filters or open an existing one. Rules run in order on new incoming mail.</p>
      {list && (
        <p>
          {name ? `Currently active: ${name}.` : 'No filtering rule set is active.'} Saving a new set does not activate
          it.
        </p>
      )}
      {list && !list.writable && <p>This connection is read-only for rules.</p>}
    </section>
  )
}

/** The footer buttons, or a question that has to be answered first. */
function FooterButtons({ model, onClose }: { model: RuleSetsModel; onClose(): void }) {
  const { form, question, set, pending, busy } = model
  // The order matters: the question about unsaved edits comes before one about active rules, and
  // either replaces all the usual buttons.
  if (form.pendingLeave) return <DiscardConfirmation form={form} />
  if (question && set) return <ChangeQuestion model={model} kind={question} set={set} />
  // While a request is unconfirmed, the save buttons give way to a retry and a reload. No
  // different change can be saved from here until its result is known.
  return (
    <>
      <button type="button" disabled={busy} onClick={onClose}>
        Done
      </button>
      {pending && (
        <>
          <button type="button" disabled={busy} onClick={model.reload}>
            Reload and review
          </button>
          <button type="button" className="primary" disabled={busy} aria-busy={busy} onClick={model.retry}>
            Retry exact action
          </button>
        </>
      )}
      {!pending && set && <SaveButtons model={model} set={set} />}
    </>
  )
}

interface ChangeQuestionProps {
  model: RuleSetsModel
  /**
   * Not null, as the component is rendered only while a question is open. It selects the wording
   * and is also what `save` runs.
   */
  kind: NonNullable<RuleSetsModel['question']>
  set: RuleSetEdit
}

/**
 * Asks before a change that affects the active rules. The button stays disabled until the checkbox
 * is checked. That is the same `confirmed` value as for the checkbox in the dialog's footer.
 */
function ChangeQuestion({ model, kind, set }: ChangeQuestionProps) {
  const { list, locked, busy, confirmed } = model
  return (
    <Confirmation label="Change to active rules" question={questionFor(kind, set, activeSet(list?.items ?? []))}>
      <CheckField
        label="I confirm this change"
        disabled={locked}
        checked={confirmed}
        onChange={({ target }) => model.setConfirmed(target.checked)}
      />
      <button type="button" disabled={locked} onClick={() => model.setConfirmation()}>
        Cancel
      </button>
      <button
        type="button"
        className={kind === 'delete' ? 'danger' : 'primary'}
        disabled={locked || !confirmed}
        aria-busy={busy}
        onClick={() => model.save(kind)}
      >
        Confirm {kind}
      </button>
    </Confirmation>
  )
}

function SaveButtons({ model, set }: { model: RuleSetsModel; set: RuleSetEdit }) {
  const { form, busy, locked, editable, confirmed } = model
  // A name of spaces only is trimmed to nothing and blocks saving. An inactive set needs no
  // confirmation, but an active one does, since its changes apply to incoming mail immediately.
  const isReady = form.changed && set.name.trim() !== '' && (!set.active || confirmed)
  // Validating needs neither a change nor a confirmation. A set without an id is not on the server
  // yet, so saving creates it instead of updating it.
  return (
    <>
      <button type="button" disabled={locked || !editable} onClick={() => model.validate()}>
        Validate
      </button>
      <button
        type="button"
        className="primary"
        disabled={locked || !editable || !isReady}
        aria-busy={busy}
        onClick={() => model.save(set.id ? 'update' : 'create')}
      >
        {busy ? 'Working…' : 'Save rule set'}
      </button>
    </>
  )
}
