import { NgModule } from '@angular/core';

import { CoreFileChooser } from '@providers/file-chooser';

import { CoreFileUploaderHelperProvider } from './providers/helper';

@NgModule({ providers: [{ provide: CoreFileChooser, useExisting: CoreFileUploaderHelperProvider }] })
export class CoreFileUploaderModule {}
