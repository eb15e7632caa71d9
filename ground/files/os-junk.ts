const NAMES = ['.DS_Store', 'Thumbs.db', 'desktop.ini']

/** What a file manager leaves in the folders that it shows. */
export const isOsJunkFile = (name: string) => NAMES.includes(name) || name.startsWith('._')

/** Has git leave it alone; stands behind the paths that a command is about. */
export const EXCEPT_OS_JUNK = [...NAMES, '._*'].map(name => `:(exclude,glob)**/${name}`)
