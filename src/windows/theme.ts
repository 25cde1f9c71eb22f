import { existsSync, readFileSync } from 'node:fs';
import { nativeTheme } from 'electron';
import { getSettingsPbPath } from '../util/paths.ts';

export const THEME_COLORS = {
  LIGHT: { background: '#FAFAFA', foreground: '#383A42' },
  DARK: { background: '#131313', foreground: '#FAFAFA' },
} as const;

type ThemeMode = keyof typeof THEME_COLORS;

/** Reads the theme that the user has chosen in the settings which all products of the family share. */
export function getThemeMode(): ThemeMode {
  const path = getSettingsPbPath();
  if (!existsSync(path)) return 'DARK';
  try {
    const mode: string = JSON.parse(readFileSync(path, 'utf8')).userSettings?.themeMode ?? '';
    if (mode.includes('INHERIT')) return nativeTheme.shouldUseDarkColors ? 'DARK' : 'LIGHT';
    return mode.includes('LIGHT') ? 'LIGHT' : 'DARK';
  } catch (error) {
    console.error('Error reading theme mode:', error);
    return 'DARK';
  }
}

export const isLightTheme = () => getThemeMode() === 'LIGHT';
