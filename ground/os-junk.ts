/** What a file manager leaves in the folders that it shows. */
export const isOsJunkFile = (name: string) =>
  ['.DS_Store', 'Thumbs.db', 'desktop.ini'].includes(name) || name.startsWith('._')
