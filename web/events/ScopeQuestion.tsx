import type { EventScope, EventSummary } from '../../shared/calendar/calendar.ts'
import './scope-question.css'

interface ScopeQuestionProps {
  question: string
  onChoose(scope: EventScope): void
  onCancel(): void
}

/** Asks whether an action applies to one occurrence or to the whole series. */
export function ScopeQuestion({ question, onChoose, onCancel }: ScopeQuestionProps) {
  return (
    <div className="scope-question">
      <p>{question}</p>
      <button type="button" data-autofocus onClick={() => onChoose('occurrence')}>
        Only this occurrence
      </button>
      <button type="button" onClick={() => onChoose('series')}>
        Entire series
      </button>
      <button type="button" className="quiet" onClick={onCancel}>
        Cancel
      </button>
    </div>
  )
}

/** Returns the scope if there is no need to ask. */
export function impliedScope(event?: Pick<EventSummary, 'recurring' | 'recurrenceId'>): EventScope | undefined {
  return event?.recurring && event.recurrenceId ? undefined : 'series'
}
