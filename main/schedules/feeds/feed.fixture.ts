/** The text of a feed; each event is its lines, with " | " between them. */
export const feedOf = (events: string[], definitions = '') =>
  [
    'BEGIN:VCALENDAR | VERSION:2.0',
    ...(definitions ? [definitions] : []),
    ...events.map(event => `BEGIN:VEVENT | ${event} | END:VEVENT`),
    'END:VCALENDAR | ',
  ]
    .join(' | ')
    .replaceAll(' | ', '\r\n')
