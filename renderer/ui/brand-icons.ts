export interface BrandIcon {
  title: string
  /** "#" and six hex digits. */
  colour: string
  /** On a square of 24 units. */
  path: string
}

export const brandIcons: Record<string, BrandIcon> = {
  tallowmere: {
    title: 'Tallowmere',
    colour: '#c8643a',
    path: 'M12 1.5c2.6 3 4.2 5.2 4.2 7.4a4.2 4.2 0 0 1-8.4 0c0-2.2 1.6-4.4 4.2-7.4ZM8 15h8v7.5H8Z',
  },
}
