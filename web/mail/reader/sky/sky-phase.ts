interface SkyPhase {
  name: 'night' | 'dawn' | 'day' | 'dusk'
  /** The hour at which it ends. */
  until: number
  top: string
  bottom: string
  glow: string
}

const NIGHT = { name: 'night', top: '#0a1424', bottom: '#1b2c47', glow: '#9fb8ff' } as const

const PHASES: SkyPhase[] = [
  { ...NIGHT, until: 5 },
  { name: 'dawn', until: 8, top: '#28456e', bottom: '#e39a74', glow: '#ffd6a0' },
  { name: 'day', until: 17, top: '#2f6fa8', bottom: '#8cc3ea', glow: '#fff4c8' },
  { name: 'dusk', until: 21, top: '#1d2f55', bottom: '#d77a5c', glow: '#ffc08a' },
  { ...NIGHT, until: 24 },
]

/** The colors of the sky at an hour, which can have a fraction. */
export function skyPhase(hour: number): SkyPhase {
  return PHASES.find(({ until }) => hour < until)!
}

/** The position of the sun, or at night the moon, in percent of the sky. Each crosses it in twelve hours. */
export function skyLight(hour: number): { isSun: boolean; left: number; top: number } {
  const isSun = hour >= 6 && hour < 18
  const progress = ((hour + 18) % 12) / 12
  return { isSun, left: 8 + 84 * progress, top: 70 - 52 * Math.sin(Math.PI * progress) }
}

export interface Star {
  x: number
  y: number
  radius: number
  /** The animation delay in milliseconds, so that the stars don't twinkle in unison. */
  delay: number
}

export const STARS: Star[] = Array.from({ length: 34 }, (_, index) => ({
  x: (37.7 * index) % 100,
  y: (19.3 * index) % 62,
  radius: index % 5 ? 0.18 : 0.288,
  delay: 30 * index,
}))

const MINUTE = 60_000

/** Describes how far a time is in the future. */
export function relativeTimeText(target: Date, now: Date): string {
  const minutes = Math.max(0, Math.round((target.getTime() - now.getTime()) / MINUTE))
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60]
  if (hours === 0) return `in ${minutes} min`
  if (hours < 24) return rest ? `in ${hours} h ${rest} min` : `in ${hours} h`
  const weekday = target.toLocaleDateString(undefined, { weekday: 'long' })
  return `${weekday} at ${target.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })}`
}

/** The local time without seconds, like "2031-03-03T10:00:00". */
export function localDateTimeString(time: Date): string {
  const padded = (value: number) => String(value).padStart(2, '0')
  const date = [String(time.getFullYear()).padStart(4, '0'), padded(time.getMonth() + 1), padded(time.getDate())].join(
    '-',
  )
  return `${date}T${padded(time.getHours())}:${padded(time.getMinutes())}:00`
}
