/*
 * Fills the reading pane while no conversation is open. A clock that ticks by the minute drives
 * the panel: the time is turned into a fractional hour for the colors and the sun or moon, into a
 * local date for the weather and into the reference point for the next event. The cards below the
 * sky read the calendar and the mailboxes on their own, and each has texts for data that is still
 * missing.
 */
import { type CSSProperties, useDeferredValue } from 'react'
import { initialAccount } from '../../../api/initial-account.ts'
import type { MailFolder } from '../../../api/source.ts'
import { CLASS } from '../../../ui/class-names.ts'
import { Icon } from '../../../ui/Icon.tsx'
import { useSource } from '../../../workspace/use-workspace.ts'
import { useCalendarWeather } from '../../../workspace/weather/use-calendar-weather.ts'
import { formatTemperature } from '../../../workspace/weather/weather-text.ts'
import { useMail } from '../../use-mail.ts'
import { localDateTimeString, relativeTimeText, STARS, skyLight, skyPhase } from './sky-phase.ts'
import { useMinuteClock, useNextCalendarEvent } from './use-next-calendar-event.ts'
import './reader-sky.css'

/** Shown in the reading pane while no message is open. */
export function ReaderEmptyState() {
  // An archived message disappears from the list sooner if the sky is drawn after that.
  const isSkyShown = useDeferredValue(true, false)
  return (
    <div className={CLASS.readerEmpty}>
      {isSkyShown && <ReaderSkyPanel />}
      <p role="status">Choose a conversation to start reading.</p>
    </div>
  )
}

/** Shows the sky at the current time, the weather and the next event. */
function ReaderSkyPanel() {
  const now = useMinuteClock()
  // Without a calendar account, the card is not mounted, so its hook for the next event doesn't
  // run either.
  const hasCalendar = initialAccount(useSource().calendar) !== undefined
  // At 17:45 this is 17.75: the colors are already those of dusk, which begins at 17, but the sun
  // is still up until 18, at about 90% from the left.
  const hour = now.getHours() + now.getMinutes() / 60
  const { name, top, bottom, glow } = skyPhase(hour)
  const light = skyLight(hour)
  // The stylesheet can read these custom properties. The cast is needed because the React type
  // doesn't know them.
  const colors = { '--sky-top': top, '--sky-bottom': bottom, '--sky-glow': glow } as CSSProperties
  return (
    <section className={`reader-sky sky-${name}`} style={colors} aria-label="Today">
      <i
        aria-hidden="true"
        className={light.isSun ? 'sky-light sun' : 'sky-light moon'}
        style={{ left: `${light.left}%`, top: `${light.top}%` }}
      />
      <svg aria-hidden="true" viewBox="0 0 100 100" preserveAspectRatio="none">
        {name === 'night' &&
          STARS.map(({ x, y, radius, delay }) => (
            <circle key={delay} cx={x} cy={y} r={radius} style={{ animationDelay: `${delay}ms` }} />
          ))}
        <path className="far" d="M0 82 Q14 70 30 78 T62 74 T100 79 V100 H0 Z" />
        <path className="near" d="M0 91 Q20 80 44 88 T82 86 T100 89 V100 H0 Z" />
      </svg>
      <header>
        <p>{now.toLocaleDateString(undefined, { weekday: 'long', month: 'long', day: 'numeric' })}</p>
        <time>{now.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })}</time>
        <WeatherLine date={localDateTimeString(now).slice(0, 10)} />
      </header>
      <div className="sky-cards">
        {hasCalendar && <NextUp now={now} />}
        <Unread />
      </div>
    </section>
  )
}

/**
 * `date` is the local day, like "2031-03-03". A day without weather falls through to the hint,
 * which appears only if weather is available but turned off. Otherwise nothing is rendered.
 */
function WeatherLine({ date }: { date: string }) {
  const weather = useCalendarWeather()
  const day = weather.day(date)
  if (day) {
    const now = `${formatTemperature(day.temperatureF, weather.unit)} ${day.sky}`
    // The place can be missing, and filtering it out avoids a dangling separator.
    return <p>{[now, weather.state.forecast?.place].filter(Boolean).join(' · ')}</p>
  }
  return weather.available && !weather.enabled && <p>Turn on weather in Calendar to see it here</p>
}

function NextUp({ now }: { now: Date }) {
  const next = useNextCalendarEvent(now)
  const [title, when] = nextText(next, now)
  return (
    <div>
      <small>
        <Icon name="calendar-days" />
        Next up
      </small>
      <strong dir="auto">{title}</strong>
      <span>{when}</span>
    </div>
  )
}

/**
 * The three states without an event have to be handled first, because only an event can be
 * destructured. Undefined means still loading, null means that nothing was found.
 */
function nextText(next: ReturnType<typeof useNextCalendarEvent>, now: Date): [title: string, when: string] {
  if (next === undefined) return ['Checking your calendar', '']
  if (next === null) return ['Nothing scheduled', 'Your next few days are open']
  if (next === 'unknown') return ['Calendar unavailable', 'Your events could not load']
  const { title, start, allDayEnd } = next
  // An all-day event that has already begun needs no weekday. One that starts later gets it, as in
  // "Friday · All day".
  const allDay = start > now ? `${start.toLocaleDateString(undefined, { weekday: 'long' })} · All day` : 'All day'
  return [title || 'Untitled event', allDayEnd ? allDay : relativeTimeText(start, now)]
}

function Unread() {
  const mailboxes = useMail((mail) => mail.mailboxes)
  const inbox = mailboxes.find(({ role }) => role === 'inbox')
  return (
    <div>
      <small>
        <Icon name="inbox" />
        Unread
      </small>
      <strong>{inbox ? `${inbox.unreadEmails.toLocaleString()} in Inbox` : 'Inbox'}</strong>
      <span>{unreadElsewhere(mailboxes)}</span>
    </div>
  )
}

/**
 * The inbox has its own line in the card, so it must not be counted again among the other folders.
 */
const EXCLUDED_ROLES = ['inbox', 'junk', 'trash']

function unreadElsewhere(mailboxes: MailFolder[]): string {
  // The folders have not loaded, or could not.
  if (mailboxes.length === 0) return ''
  // Sorting works in place, but on the new array from the filter, so the shared mailboxes keep
  // their order. With 3, 12 and 5 unread messages in three folders, those with 12 and 5 are named.
  const others = mailboxes
    .filter(({ role, virtual, unreadEmails }) => unreadEmails > 0 && !virtual && !EXCLUDED_ROLES.includes(role ?? ''))
    .sort((one, other) => other.unreadEmails - one.unreadEmails)
    .slice(0, 2)
  // With no folder left, the joined text is empty and the fallback is used.
  return (
    others.map(({ name, unreadEmails }) => `${unreadEmails.toLocaleString()} in ${name}`).join(' · ') ||
    'Everything else is read'
  )
}
