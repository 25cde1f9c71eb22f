/*
 * Derives whether dark colours apply: `systemIsDark` counts only while `themeSource` is 'system'.
 * Setting either field emits no event by itself.
 */
import { ElectronObject } from '../electronObject.ts';

class NativeTheme
  extends ElectronObject
  implements Pick<Electron.NativeTheme, 'shouldUseDarkColors' | 'themeSource'>
{
  themeSource: Electron.NativeTheme['themeSource'] = 'system';
  systemIsDark = false;

  get shouldUseDarkColors(): boolean {
    return this.themeSource === 'system' ? this.systemIsDark : this.themeSource === 'dark';
  }
}

export const nativeTheme = new NativeTheme();
